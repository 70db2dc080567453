#pragma once
#include <climits>
#include <functional>
#include <initializer_list>
#include <string>
#include <string_view>
#include <vector>

#include "records/store/redirection.h"
#include "remoteadmin/fields.h"
namespace ovx {
struct Domain;
struct Group;
class MailingList;
struct UserEdit;

// The field tables of the accounts. Each stands beside its endpoint; that of address books is in contacts.h.
void domainFields(Fields& field, Domain& d);
void groupFields(Fields& field, Group& g);
void userFields(Fields& field, UserEdit& e);
void mailingListFields(Fields& field, MailingList& list);

// --- Kinds of values that they have beside those of all tables ---

// Where a form names the record that it changes. A reply leaves them empty.
void originalKeys(Fields& field, std::initializer_list<std::string_view> keys);

// A file or folder. `set` is called for another one alone: a name that is no UTF-8 comes back in other bytes. One with
// control characters is refused as `invalid`.
void pathField(Fields& field, std::string_view key, const std::string& path, MessageId invalid,
               const std::function<void(const std::string&)>& set);

// As JSON text. Those that remain keep their names, and stay whatever the limit is.
void addressesField(Fields& field, std::string_view key, AddressesInOrder& list, unsigned limit = UINT_MAX);

}  // namespace ovx
