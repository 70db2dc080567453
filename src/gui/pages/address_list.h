#pragma once
#include "gui/pages/settings_page.h"
namespace ovx {
struct NoticeAddresses;
struct POP3RetrAuto;

// The editor of a list of email addresses: typed one by one or as a list, or chosen among the users.

// The administrator can stand in it too. `refusal` is for what is no address, or finds the list full.
form::Row noticeAddressList(QWidget* owner, SettingsNode& node, NoticeAddresses& addresses, MessageId refusal,
                            const QString& adminButton);
form::Row deliveryAddressList(QWidget* owner, SettingsNode& node, POP3RetrAuto& retrieval);

}  // namespace ovx
