#pragma once
namespace ovx {

// The account's settings files as they were last read, each with the time stamp that tells when to read it again.
struct KeptSettings {};

}  // namespace ovx
