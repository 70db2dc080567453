#pragma once
#include <memory>

// The nodes at the root of the settings tree. Each lives with its pages in the file of its name.
namespace ovx {
class DlgSettings;
class SettingsNode;

std::unique_ptr<SettingsNode> makeNodeGeneral(DlgSettings& sheet);
std::unique_ptr<SettingsNode> makeNodeServices(DlgSettings& sheet);  // with a child for each
std::unique_ptr<SettingsNode> makeNodeSSLCerts(DlgSettings& sheet);
std::unique_ptr<SettingsNode> makeNodeLogging(DlgSettings& sheet);
std::unique_ptr<SettingsNode> makeNodeMessages(DlgSettings& sheet);
std::unique_ptr<SettingsNode> makeNodeTools(DlgSettings& sheet);

}  // namespace ovx
