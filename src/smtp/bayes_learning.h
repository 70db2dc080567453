#pragma once
#include <optional>
#include <string_view>

#include "message/mail_reader.h"
#include "smtp/bayesian_filter.h"
namespace ovx {

// Why a message that just arrived was not learned.
enum class BayesLearnFailure { access, notLoaded, full };
std::string_view bayesErrorText(BayesLearnFailure reason);

// Teaches the filter one message unless its database holds `maxTokens` already. Nothing when it was learned.
std::optional<BayesLearnFailure> bayesLearnIfRoom(MailReader& mail, BayesianFilter& filter, unsigned maxTokens,
                                                  bool isSpam);

}  // namespace ovx
