#pragma once
#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "message/mail_reader.h"
namespace ovx {

// Whether a part holds words for people, as the message itself or in a file.
bool isTextPart(const MailReader& message, int part);
// A text part in UTF-8, of `most` bytes at the most. Nothing when it cannot be read.
std::optional<std::string> readPartText(const MailReader& message, int part, std::size_t most = SIZE_MAX);

enum class TextForm { plain, html };
// The parts that make up what a message says, in their order: it can go on behind a picture. Where it is there in
// several forms, those in the wanted one.
std::vector<int> findTexts(const MailReader& message, TextForm form);
// What these say in that form, `most` bytes in all before some are converted. Nothing when one cannot be read.
std::optional<std::vector<std::string>> readTexts(const MailReader& message, TextForm form,
                                                  std::size_t most = SIZE_MAX);

}  // namespace ovx
