#pragma once
#include <cstdint>
#include <map>
#include <string>
#include <string_view>

#include "platform/file_time.h"
#include "platform/mutex.h"
namespace ovx {

// The keys with which domains sign their mail, for those who publish them. A text that is no domain has none and gets
// none. Any thread may call it.
class DKIMKeys {
public:
    // As it goes into the DNS record; empty when there is none. It is derived once for each state of the key's file.
    std::string getPublicKey(std::string_view domain);
    static bool hasKeyFile(std::string_view domain);  // in any letter case, and whatever it holds

    struct Generated {
        std::string publicKey;
        std::string error;       // an English text; empty when it worked
        bool isWritten = false;  // though its public key may not have been read
    };
    Generated generate(std::string_view domain);  // in place of the key that the domain has

private:
    struct Known {
        platform::FileTime written = 0;
        std::uint64_t size = 0;
        std::string publicKey;
    };
    platform::Mutex lock_;
    std::map<std::string, Known> known_ GUARDED_BY(lock_);  // by the file's path
};

std::string makeDKIMRecordName(std::string_view selector, std::string_view domain);
std::string makeDKIMRecordText(std::string_view publicKey);

}  // namespace ovx
