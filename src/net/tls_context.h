#pragma once
#include <memory>
#include <string_view>

#include "net/tls_socket.h"
namespace ovx {

// One context for each certificate, shared by all its connections and made anew when its files change. Any thread may
// ask.
using TLSContext = std::shared_ptr<ssl_ctx_st>;
TLSContext serverTLSContext(std::string_view certificateFile,
                            std::string_view keyFile);  // null when they cannot be used
TLSContext clientTLSContext(TLSPeer peer);

}  // namespace ovx
