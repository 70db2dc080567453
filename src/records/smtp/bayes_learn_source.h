#pragma once
#include <cstdint>
#include <string>

#include "core/text/extension_list.h"
namespace ovx {

// One thing that an administrator asks of the Bayesian filter, and for learning where the messages are.
struct BayesLearnSource {
    enum class Action { save, reset, removeExpiredTokens, learnSpam, learnNonSpam, learnFromUsers };
    Action action = Action::save;

    std::string user = {}, domain = {}, folder = {};  // a folder of an account
    std::string fileFolder = {};    // or one of the file system with message files; it wins when both are there
    ExtensionList extensions = {};  // of those files: "txt", ".txt" or "*.txt"
};

}  // namespace ovx
