#pragma once
namespace ovx {

// Where mail for an address can go just now.
enum class Reach {
    here,       // to a mailbox or a mailing list
    elsewhere,  // to another server
    notNow,     // whom it is for is known, but disabled, or with his group or his domain: it can wait for him
    nobody,     // one of this server's domains, and nobody there has that name
};

}  // namespace ovx
