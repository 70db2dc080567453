#include "accounts/following.h"

#include <gtest/gtest.h>
namespace ovx {
namespace {
TEST(Following, X) {
    Domain d;
    WebMailSettings w;
    MailServerSettings g;
    AccountSettings a;
    MailingListSettings l;
    MailingListMembers m;
    User u;
    Group gr;
    LDAPSettings ld;
    SPAMSettings s;
    POP3RetrSettings p;
    ContentFilteringSettings c;
    AntivirusFilteringSettings v;
    NameChanges x;
    EXPECT_FALSE(followNames(d, x) || followNames(w, x) || followNames(g, x) || followNames(a, x) ||
                 followNames(l, x) || followNames(m, x) || followNames(u, x) || followNames(gr, x));
    EXPECT_FALSE(followNames(ld, x) || followNames(s, x) || followNames(p, x) || followNames(c, x) ||
                 followNames(v, x));
}
}  // namespace
}  // namespace ovx
