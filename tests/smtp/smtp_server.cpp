// The SMTP service alone, for clients written by others. It prints its plain and its TLS port. For each line that it
// reads it prints how many mails came since the last one, and for each mail a line "sender recipients file". It ends
// with its input.
#include <iostream>

#include "testing/smtp/test_smtp.h"

using namespace ovx;

int main() {
    TestSMTP server;
    server.useTLS();
    if (!server.smtp.init()) return 1;
    std::cout << server.port(0) << " " << server.port(1) << std::endl;
    std::vector<KeptMails::Kept> mails;  // with their files, until the next line
    for (std::string line; std::getline(std::cin, line);) {
        mails = server.mails.take();
        std::cout << mails.size() << "\n";
        for (const auto& kept : mails)
            std::cout << kept.mail->getEnvelopeSender().getAddress() << " " << kept.mail->getRecipientCount() << " "
                      << platform::nativePath(platform::absolutePath(kept.mail->getTempFilePath())) << "\n";
        std::cout << std::flush;
    }
}
