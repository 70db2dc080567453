#pragma once
// The three records that make up an account's rights: its domain, its user and its group.
#include "records/accounts/domain.h"
#include "records/accounts/group.h"
#include "records/accounts/user.h"
