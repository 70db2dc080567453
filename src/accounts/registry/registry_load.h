#pragma once
namespace ovx {

// How much a load of the registry reads. A file tells whether it has changed, a database does not: `changed` reads all
// its users, `missing` only when the last try to read them failed.
enum class RegistryLoad { changed, missing };

}  // namespace ovx
