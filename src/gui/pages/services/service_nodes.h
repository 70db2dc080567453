#pragma once
#include <memory>

// The nodes below "Services".
namespace ovx {
class DlgSettings;
class SettingsNode;

std::unique_ptr<SettingsNode> makeNodeSMTP(DlgSettings& sheet);
std::unique_ptr<SettingsNode> makeNodePOP3(DlgSettings& sheet);
std::unique_ptr<SettingsNode> makeNodeIMAP4(DlgSettings& sheet);
std::unique_ptr<SettingsNode> makeNodeWebMail(DlgSettings& sheet);
std::unique_ptr<SettingsNode> makeNodeLDAP(DlgSettings& sheet);
std::unique_ptr<SettingsNode> makeNodeRemoteAdmin(DlgSettings& sheet);  // null for an engine without it
std::unique_ptr<SettingsNode> makeNodeOutMail(DlgSettings& sheet);
std::unique_ptr<SettingsNode> makeNodePOP3Retr(DlgSettings& sheet);

}  // namespace ovx
