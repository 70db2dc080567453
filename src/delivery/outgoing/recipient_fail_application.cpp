#include "delivery/outgoing/recipient_fail_application.h"

#include "core/jobs/program_runner.h"
namespace ovx {

void runRecipientFailApplication(const OutMailSettings& settings, const EmailAddress& recipient) {
    if (!settings.useRecipientFailApplication) return;
    ProgramStart program;
    program.arguments = splitCommandLine(settings.recipientFailApplicationParameters);
    for (std::string& argument : program.arguments) replaceAll(argument, "%s", recipient.getAddress());
    program.arguments.insert(program.arguments.begin(), settings.recipientFailApplicationPath);
    (void)startDetached(program);
}

}  // namespace ovx
