#pragma once
#include <mutex>
#include <string_view>

#include "core/logs/logging.h"
#include "records/webmail/web_mail_settings.h"
#include "service/gen_systems.h"
namespace ovx {
class CaptchaTests;
class FinishedMails;
class LargeReplies;
class MessageIntake;
class RetrievalTrigger;
class SignupUse;
class TimedNotes;
class UnsentFiles;

constexpr std::string_view webMailClient = "WebMail";  // how accounts and the sorter call the service in their logs

// What every request of the service may ask. The service fills it and outlives them all.
// clang-format off
struct WebMailContext {
    GenSystems&                              systems;
    const SettingsStoreIni<WebMailSettings>& settings;
    Logging                                  log;
    MessageIntake&                           sorter;
    RetrievalTrigger&                        retrievals;
    CaptchaTests&                            captchas;
    SignupUse&                               signupUse;
    TimedNotes&                              wrongAnswers;  // to security questions, for each account and day
    FinishedMails&                           finishedMails;
    UnsentFiles&                             unsentFiles;  // attached to the mails that an account is writing
    LargeReplies&                            largeReplies;
    std::mutex&                              largeTexts;  // held while one is worked on: that takes many times its size
};
// clang-format on

}  // namespace ovx
