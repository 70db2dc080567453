#pragma once
#include "gui/pages/settings_page.h"
namespace ovx {
class IPGate;

// The editor of a list of IP addresses. What it holds names its dialogs and boxes: "<New Safe IP>", "Add safe IP".
enum class IPListKind { blocked, safe, restricted };
form::Row ipGateList(QWidget* owner, SettingsNode& node, IPGate& gate, IPListKind kind);

}  // namespace ovx
