#pragma once
#include <memory>
#include <string>
#include <string_view>

#include "net/tls_socket.h"
namespace ovx {

// One context for each certificate, shared by all its connections and made anew when its files change. What cannot be
// made is tried again at the next call. Any thread may ask.
using TLSContext = std::shared_ptr<ssl_ctx_st>;
// When the files cannot be used, `whyNot` tells why, and the answer is what was made of them before, or null.
TLSContext serverTLSContext(std::string_view certificateFile, std::string_view keyFile, std::string& whyNot);
bool hasExpired(const TLSContext& server);  // its certificate
TLSContext clientTLSContext(TLSPeer peer);

}  // namespace ovx
