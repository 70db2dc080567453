#pragma once
#include <atomic>
#include <chrono>
#include <string>

#include "core/crypto/random_text.h"
#include "core/logs/log_shares.h"
#include "core/settings/settings_store.h"
#include "records/server/mail_server_settings.h"
#include "service/own_visits.h"
namespace ovx {
class Accounts;
class AntiHammering;
class AutomaticAnswers;
class ConnectionMonitoring;
class DNSResolver;
class LoginPasswords;
class MailSendUsage;
class MessageStore;
class ServiceListening;
class ThreadPool;

// What every service and job of the server may ask. The server fills it before anything runs and outlives them all.
// clang-format off
struct GenSystems {
    ThreadPool&                           pool;
    MessageStore&                         messages;
    SettingsStoreIni<MailServerSettings>& general;
    DNSResolver&                          dns;
    AntiHammering&                        antiHammering;
    ConnectionMonitoring&                 connections;
    MailSendUsage&                        sendUsage;
    AutomaticAnswers&                     automaticAnswers;

    // Both are the account registry, which is built after this record since it needs it.
    LoginPasswords* loginPasswords = nullptr;
    Accounts*       accounts       = nullptr;

    // To which other servers bring mail. Null before the services are built.
    const ServiceListening* smtp = nullptr;

    mutable LogShares         logShares{};               // of all clients
    std::atomic<bool>         running{false};            // the mail services are initialised
    std::chrono::milliseconds wrongPasswordDelay{5000};  // before its answer; tests don't wait as long

    // By these the server knows itself at the other end of a connection, whatever address a router gives it there: its
    // SMTP service alone replies to the one with the other.
    const std::string selfQuestion = randomAlnum(20), selfAnswer = randomAlnum(20);
    OwnVisits         ownVisits{};  // of its POP3 service
};
// clang-format on
}  // namespace ovx
