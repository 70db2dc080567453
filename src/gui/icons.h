#pragma once
#include <QIcon>
namespace ovx {

// One drawing for each thing: a white line on a coloured tile, which reads on light and on dark.
// clang-format off
enum class Icon {
    none, program,
    general, services, filters, accounts, certificate, logging, messages, tools,
    smtp, pop3, imap4, webMail, ldap, remoteAdmin, outMail, pop3Retr,
    user, domain, route, key, database, blocked, wizard,
    next, previous, start, stop, hide, save, close, help,
};
// clang-format on

QIcon iconOf(Icon icon, bool enabled = true);  // grey for what is switched off

}  // namespace ovx
