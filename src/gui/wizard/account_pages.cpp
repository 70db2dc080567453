#include "core/catalogue/countries.h"
#include "gui/tools/tool_dialogs.h"
#include "gui/wizard/dlg_wizard.h"
#include "server/mail_system.h"
namespace ovx {
namespace {
using namespace form;
using Page = WizardPage;
constexpr auto to = WizardStep::to;

// `thing` is "domain" or "user".
Rows askToAdd(const QString& thing, const QString& where, bool hasSome) {
    return wizardTexts({"Would you like to add " + QString(hasSome ? "another " : "a ") + thing + where + "?",
                        "Click 'Next' to add a new " + thing + ".\nClick 'Skip' to continue without adding any " +
                            (hasSome ? "more " : "") + thing + "s."});
}

}  // namespace

Accounts& WizardAccountPages::accounts() const { return run_.system.server().getAccounts(); }

bool WizardAccountPages::save(std::string_view failureCaption,
                              const std::function<AccountChange(WholeEdit&)>& make) const {
    AccountChange change;
    runBeside([&] {
        WholeEdit edit(accounts(), EditSession::Editor::serverAdministrator);
        change.status = edit.begin();
        if (change) change = make(edit);
    });
    const std::string& detail = change.detail.empty() ? change.status.cause() : change.detail;
    return change || run_.succeeded(Status(change.error(), detail), failureCaption);
}

// --- Domains ---

WizardStep WizardAccountPages::askDomain() {
    const bool isWholeSetup = run_.start.page == Page::welcome || run_.start.page == Page::general;
    return {.title = domainsAdded_ ? "Add Another Domain" : "Add Domain",
            .icon = Icon::domain,
            .rows = askToAdd("domain", {}, domainsAdded_),
            .next = to(Page::domain),
            .skip = to(isWholeSetup ? Page::askDiagnostics : Page::finished)};
}

WizardStep WizardAccountPages::domain() {
    Domain& d = domain_;
    // clang-format off
    const Rows rows{
        text("&Domain name", d.name),
        hint("The domain name is the part of an email address after the @ sign."),
        group("Domain type", {
            radio("&Standard domain (recommended)", d.mode, DomainMode::standard).under({
                hint("Standard domains are the only type of domain which contain users."),
            }),
            radio("&Alias domain", d.mode, DomainMode::alias).under({
                hint("Alias domains allow mapping of one domain to either another local domain or a particular local "
                     "email address."),
                radio("&Convert email address to", d.useConvertDomain, false).beside({text({}, d.convertAddress)}),
                radio("C&onvert domain to",        d.useConvertDomain, true) .beside({text({}, d.convertDomain)}),
            }),
            radio("Bac&kup domain", d.mode, DomainMode::backup).under({
                hint("A backup domain allows this server to act as an SMTP backup to another email server. If you "
                     "select this then you will be prompted for static routing information if required."),
            }),
        }),
    };
    // clang-format on
    const bool isFirstPage = run_.start.page == Page::domain && domainsAdded_ == 0;
    return {"Domain", Icon::domain, rows, [this] { return addDomain(); }, isFirstPage ? nullptr : to(Page::askDomain)};
}

std::optional<WizardPage> WizardAccountPages::addDomain() {
    Domain added = initNewDomain(accounts(), domain_.name.str());
    added.mode = domain_.mode;
    added.useConvertDomain = domain_.useConvertDomain;
    added.convertAddress = domain_.convertAddress;
    added.convertDomain = domain_.convertDomain;
    if (!save("Save Domain", [&](WholeEdit& edit) { return edit.end(edit.session().addDomain(added)); })) return {};
    ++domainsAdded_;
    usersAdded_ = 0;
    currentDomain_ = added.name;
    domain_ = {};
    return added.isStandard()                 ? Page::askUser
           : added.mode == DomainMode::backup ? Page::askStaticRoute
                                              : Page::askDomain;
}

// --- Users ---

WizardStep WizardAccountPages::askUser() {
    const auto next = [this]() -> std::optional<Page> {
        if (run_.succeeded(canAddUser(accounts(), currentDomain_), "Add new user")) return Page::user;
        run_.window.leaveOnlySkip();
        return {};
    };
    return {.title = usersAdded_ ? "Add Another User" : "Add User",
            .icon = Icon::user,
            .rows = askToAdd("user", " to domain '" + toQt(currentDomain_) + "'", usersAdded_),
            .next = next,
            .skip = to(run_.start.page == Page::user ? Page::finished : Page::askDomain)};
}

WizardStep WizardAccountPages::user() {
    User& u = user_.user;
    AddressBookEntry& card = user_.settings.personalData.card;
    const std::vector<std::string> groups = accounts().getGroupNames();
    if (std::exchange(selectDefaultGroup_, false) && !groups.empty())
        u.group = accounts().groupExists(run_.start.group) ? run_.start.group : groups.front();
    // clang-format off
    const Rows rows{
        group("User information", {
            text    ("&User",     u.name),
            password("&Password", u.password),
            choice  ("&Group",    u.group, groups),
            hint("The user is the part of the email address before the @ sign, and is also the login name."),
        }),
        group("Personal information", {
            text("&First name", card.givenName),
            text("&Surname",    card.surname),
            hint("This information is usually only used by Webmail in composed emails. However, it is recommended that "
                 "you set this information now as it may prove useful in the future."),
        }),
    };
    // clang-format on
    const bool isFirstPage = run_.start.page == Page::user && usersAdded_ == 0;
    return {"User", Icon::user, rows, [this] { return checkUser(); }, isFirstPage ? nullptr : to(Page::askUser)};
}

// What was typed becomes a whole new user.
std::optional<WizardPage> WizardAccountPages::checkUser() {
    UserEdit whole = initNewUser(accounts(), user_.user.name.str(), currentDomain_);
    whole.user.password = user_.user.password;
    whole.user.group = user_.user.group;
    whole.settings.personalData.card = user_.settings.personalData.card;
    user_ = std::move(whole);
    if (!run_.succeeded(user_.validate(), "Check user settings")) return {};
    return Page::userPersonalData;
}

WizardStep WizardAccountPages::userPersonalData() {
    AddressBookEntry& card = user_.settings.personalData.card;
    std::vector<std::string> countries;
    for (unsigned i = 0; i < countryCount; ++i) countries.emplace_back(getCountryName(i));
    const Number country{[&card] { return findCountryCode(card.countryCode.str()).value_or(defaultCountry); },
                         [&card](std::int64_t index) { card.countryCode = getCountryCode(unsigned(index)); }};
    country.set(country.get());
    // clang-format off
    const Rows rows{
        group("Personal information", {
            text    ("Display &name", card.commonName),
            text    ("Compan&y",      card.organization),
            text    ("Depart&ment",   card.organizationalUnit),
            text    ("&Street",       card.street),
            text    ("C&ity",         card.locality),
            text    ("Re&gion",       card.state),
            text    ("&Postal code",  card.postalCode),
            choiceAt("Co&untry",      country, countries),
            text    ("Telep&hone",    card.telephoneNumber),
            text    ("&Description",  card.description),
            hint("If required you can store detailed information about users. If you are using LDAP, then this "
                 "information will also be sent along with the email address and name of the user."),
        }),
    };
    // clang-format on
    const auto back = [this, &card]() -> std::optional<Page> {
        if (!run_.succeeded(card.validateText(), "Check user settings")) return {};
        return Page::user;
    };
    return {"User personal data", Icon::user, rows, [this] { return addUser(); }, back};
}

std::optional<WizardPage> WizardAccountPages::addUser() {
    const auto add = [this](WholeEdit& edit) { return edit.endNewUser(user_, edit.session().addUser(user_)); };
    if (!save("Save User", add)) return {};
    ++usersAdded_;
    user_ = UserEdit();
    selectDefaultGroup_ = true;
    return Page::askUser;
}

// --- The route of a backup domain ---

WizardStep WizardAccountPages::askStaticRoute() {
    return {.title = "Add static route",
            .icon = Icon::route,
            .rows = wizardTexts({"You have added a backup domain. It is recommended that you also create a static "
                                 "route for the domain to ensure correct re-routing back to the normal email server.",
                                 "Without a static route, you may accidentally create an email loop which would then "
                                 "result in hop count failures (undeliverable email).",
                                 "Would you like to add a static route for this domain?",
                                 "Click 'Next' to add a new static route.\n"
                                 "Click 'Skip' to continue without adding a static route."}),
            .next = to(Page::staticRoute),
            .skip = to(Page::askDomain)};
}

WizardStep WizardAccountPages::staticRoute() {
    route_ = storedRoute_;
    OutgoingRoute& route = route_.route;
    route.method.value = route.toRelay;
    const Row test = button("&Test", [this, &route] {
        runBasicTool(&run_.window, run_.system, BasicToolMode::testListedDNSServers, listToLines(route.dns));
    });
    return {"Static route", Icon::route, wizardRouteRows(route, test.when([&route] { return route.useDns; })),
            [this] { return addStaticRoute(); }, to(Page::askStaticRoute)};
}

std::optional<WizardPage> WizardAccountPages::addStaticRoute() {
    route_.domain = currentDomain_;
    storedRoute_ = route_;
    MailServer& server = run_.system.server();
    const Status saved = server.changeSettings<OutMailSettings>([&](OutMailSettings& settings) {
        const Status added = settings.staticRoutes.add(route_);
        return added ? server.updateSettings(settings) : added;
    });
    if (!run_.succeeded(saved, "Save static route")) return {};
    storedRoute_ = {};
    return Page::askDomain;
}

}  // namespace ovx
