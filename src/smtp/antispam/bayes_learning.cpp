#include "smtp/antispam/bayes_learning.h"

#include <algorithm>
#include <utility>

#include "core/crypto/digests.h"
#include "core/files/little_endian.h"
#include "core/files/paths.h"
#include "core/text/strings.h"
#include "records/store/account_filter.h"
#include "records/store/account_options.h"
#include "store/account_control.h"
namespace ovx {
namespace {

constexpr std::string_view client = "SMTP";

bool isKind(const LearnedMark& learned, bool isSpam) {
    return learned.asSpam == isSpam && learned.asNonSpam == !isSpam;
}

MailTrace traceFrom(std::string_view identity, const LearnedMark& mark) {
    std::string bytes = digest(DigestType::sha256, identity);
    std::string_view start = bytes;
    MailTrace trace{0, mark};
    (void)takeNumber(start, trace.id);
    return trace;
}
// Moves and flags change nothing of this.
MailTrace traceOf(const MailState& mail) {
    return traceFrom(mail.getSuffix() + " " + std::to_string(mail.size) + " " + std::to_string(mail.time),
                     mail.flags.learned());
}
// Files of others are given no mark. Somebody may also have named the folder of an account.
platform::Outcome<MailTrace> traceOfFile(const std::string& path) {
    if (const auto stored = MailState::fromFile(path); stored && !stored->oddName) return traceOf(*stored);
    const auto content = platform::readFile(path);
    if (!content) return content.cause();
    return traceFrom(std::string(getFileNamePart(path)) + "\n" + *content, {});
}

std::string inFolder(std::string_view label, const AccountControl& account, const std::string& folder) {
    return std::string(label) + " from '" + account.getEmailAddress().getAddress() + "' (" + folder;
}
std::string position(std::size_t done, std::size_t all) { return uintToString(done) + " of " + uintToString(all); }

// Why it was not learned; empty when it was.
std::string_view bayesLearnIfRoom(Email& mail, BayesianFilter& filter, unsigned maxTokens, bool isSpam) {
    if (!filter.isLoaded()) return "Bayesian database not loaded.";
    if (!filter.hasRoomFor(isSpam, maxTokens, true)) return "Bayesian database is full.";
    const LearnedMark mark = filter.learnMail(isSpam, mail.getReader());
    if (!mark) return "Access error.";
    mail.setLearned(mark);
    return "";
}

}  // namespace

std::optional<BayesLearnResult> bayesLearnByScore(Email& mail, BayesianFilter& filter, const SPAMSettings& settings) {
    if (!mail.hasBayesianScore()) return {};
    const double score = mail.getBayesianScore();
    const bool isSpam = settings.useBayesLearnSpamByScore && score >= settings.bayesLearnSpamByScore;
    if (!isSpam && !(settings.useBayesLearnGoodByScore && score < settings.bayesLearnGoodByScore)) return {};
    const auto error = bayesLearnIfRoom(mail, filter, settings.bayesMaxTokens, isSpam);
    std::string details = isSpam ? "Type=SPAM" : "Type=Non-SPAM";
    if (!error.empty()) details.append(", Error=").append(error);
    return BayesLearnResult{std::move(details), error.empty()};
}

BayesLearning::BayesLearning(Accounts& accounts, AntiSpamStores& stores, const SPAMSettings& settings,
                             std::string junkFolder, Logging log, Control control)
    : accounts_(accounts),
      stores_(stores),
      settings_(settings),
      junkFolder_(std::move(junkFolder)),
      log_(std::move(log)),
      control_(std::move(control)) {}

bool BayesLearning::hasRoomFor(bool isSpam, Origin origin) const {
    return stores_.bayes.hasRoomFor(isSpam, settings_.bayesMaxTokens, origin == Origin::automatic);
}

void BayesLearning::fail(std::string_view action, const std::string& details, const Status& status) {
    log_.logError(action, details, status);
    control_.tellFailure(details, status);
}

void BayesLearning::tellIfFull(std::string_view action) {
    if (stores_.bayes.getTokenCount() >= settings_.bayesMaxTokens)
        fail(action, "", MessageId::bayesianMaxTokensReached);
}

void BayesLearning::learnFromUsers() {
    if (!settings_.useBayesLearnByUsers) return;
    control_.showAction("Auto-learn from users...");
    log_.logResult("Start Auto-Learn From Users", "", true);
    for (const std::string& group : settings_.bayesLearnFromGroups.items())
        for (const std::string& domain : accounts_.getDomainNames())
            for (const std::string& user : accounts_.getGroupUserNames(domain, group))
                if (!control_.isCancelled()) learnFromUser(user, domain, user + "@" + domain);
    for (const std::string& address : settings_.bayesLearnFromUsers.items()) {
        const EmailAddress account(address);
        if (!control_.isCancelled()) learnFromUser(account.getLocalPart(), account.getDomain(), address);
    }
    tellIfFull("Auto-Learn From Users");
    log_.logResult("End Auto-Learn From Users", "", true);
    save(Origin::automatic);
}

void BayesLearning::learnFromUser(std::string_view user, std::string_view domain, const std::string& shownName) {
    Counts counts;
    const Status status = learnFromAccount(user, domain, counts);
    if (status)
        log_.logResult("Auto-Learn From Users",
                       "User=" + shownName + ", Learned SPAM=" + uintToString(counts.spam) +
                           ", Learned Non-SPAM=" + uintToString(counts.nonSpam),
                       true);
    else
        fail("Auto-Learn From Users", "User=" + shownName, status);
}

Status BayesLearning::learnFromAccount(std::string_view user, std::string_view domain, Counts& counts) {
    const auto account = accounts_.openAccount(client, user, domain, false);
    if (!account) return account.status();
    if (!(*account)->checkUsable()) return {};
    const auto folders = (*account)->viewDirectoryListing(client);
    if (!folders) return folders.error();
    const auto options = (*account)->load<AccountOptions>();
    if (!options) return options.error();
    const auto filter = (*account)->load<AccountFilter>();
    if (!filter) return filter.error();

    for (const DirListEntry& folder : *folders) {
        if (control_.isCancelled()) return {};
        const auto how = howToLearn(folder.name, *options, *filter);
        if (!how) continue;
        // What goes wrong in one folder does not keep the others from being learned.
        (void)learnFromFolder(**account, folder.name, *how, how->isSpam ? counts.spam : counts.nonSpam);
    }
    return {};
}

// Nothing for a folder that says nothing about its messages, nor for those below it.
std::optional<BayesLearning::Folder> BayesLearning::howToLearn(std::string_view folder, const AccountOptions& options,
                                                               const AccountFilter& filter) const {
    const SPAMSettings& s = settings_;
    const unsigned age = s.bayesLearnByMailsOnlyOfAgeDays;
    const Folder good{false, false, age, Origin::automatic};
    if (s.useBayesObtainSpamFromDirs && s.bayesObtainSpamFromDirs.contains(folder))
        return Folder{true, s.bayesDeleteSpamMailsAfterLearn, age, Origin::automatic};
    if (!s.useBayesObtainGoodFromApprDirs)
        return s.bayesObtainGoodFromDirs.contains(folder) ? std::optional(good) : std::nullopt;

    std::vector<std::string> ignored = s.bayesObtainSpamFromDirs.items();
    const auto ignore = [&](bool isUsed, const std::string& name) {
        if (isUsed) ignored.push_back(name);
    };
    for (const std::string& name : s.bayesIgnoreGoodDirs.items()) ignore(s.useBayesIgnoreGoodDirs, name);
    ignore(!junkFolder_.empty(), junkFolder_);
    ignore(options.usePutDeletedIntoDir, options.putDeletedIntoDir.str());
    ignore(options.useSaveCopiesOfSentToDir, options.saveCopiesOfSentToDir.str());
    ignore(options.useSaveDraftsIntoDir, options.saveDraftsIntoDir);
    ignore(filter.useFlaggedAsSpam && filter.useFlaggedAsSpamIntoDir, filter.flaggedAsSpamIntoDir.str());
    const bool isIgnored = std::ranges::any_of(
        ignored, [&](const std::string& name) { return equalsNoCase(folder, name) || isBelowDir(folder, name); });
    return isIgnored ? std::nullopt : std::optional(good);
}

Status BayesLearning::learnFromFolder(AccountControl& account, const std::string& name, const Folder& how,
                                      unsigned& learned) {
    const auto listing = account.viewDirectory(client, name);
    if (!listing) return listing.status();
    if (listing->getCount() == 0) return {};
    const std::string action = inFolder(how.origin == Origin::automatic ? "Auto-learn" : "Manual learn", account, name);
    control_.showAction(action + ")...");

    Lesson lesson{account.getUserName(), account.getDomainName(), name, how, {}, {}};
    bool isFull = false;
    for (std::size_t i = 0; i < listing->getCount() && !control_.isCancelled(); ++i) {
        const MailState mail = listing->getMail(i);
        const DateTime arrival = std::min(DateTime::fromFileTime(mail.time), start_);
        if (start_.diffDays(arrival) < how.minimumAgeDays) continue;
        const MailTrace trace = traceOf(mail);
        const LearnedMark before = stores_.bayes.getLearned(trace);
        if (!isKind(before, how.isSpam)) {
            // A mistake is mended also in a full database, which has its words already.
            if (!before && !hasRoomFor(how.isSpam, how.origin)) {
                isFull = true;
                continue;
            }
            control_.showAction(action + ": " + position(i + 1, listing->getCount()) + ")...");
            if (!stores_.bayes.learnFile(how.isSpam, mail.resolvePath(), trace)) continue;
            ++learned;
        } else if (before == trace.mark) {
            lesson.marked.push_back(mail.uid);
            continue;
        }
        lesson.unmarked[mail.uid] = trace.id;
        if (nextSave_.isExpired()) {
            lessons_.push_back(std::exchange(lesson, {lesson.user, lesson.domain, name, how, {}, {}}));
            save(how.origin);
        }
    }
    if (!lesson.unmarked.empty() || (how.deleteLearned && !lesson.marked.empty()))
        lessons_.push_back(std::move(lesson));
    return isFull && how.origin == Origin::manual ? Status(MessageId::bayesianMaxTokensReached) : Status();
}

// What was moved meanwhile has no mark yet. The filter knows it all the same.
void BayesLearning::finish(const Lesson& lesson) {
    const auto account = accounts_.openAccount(client, lesson.user, lesson.domain, false);
    if (!account) return;
    const auto look = [&](const MailChange& change) {
        if (!change && !change.partial && change.error() != MessageId::uidDoesNotExist)
            fail(lesson.how.origin == Origin::automatic ? "Auto-Learn From Users" : "Manual Learn",
                 "User=" + lesson.user + "@" + lesson.domain, change.status);
    };
    std::vector<std::uint32_t> all;
    for (const auto& [uid, id] : lesson.unmarked) all.push_back(uid);
    if (!all.empty()) {
        const FlagChange mark = FlagChange::to(stores_.bayes.getMark(lesson.how.isSpam));
        const MailChange change = (*account)->changeFlags(client, lesson.folder, all, mark);
        std::vector<std::uint64_t> ids;
        for (const std::uint32_t uid : change.uids) ids.push_back(lesson.unmarked.at(uid));
        stores_.bayes.setMarked(ids);
        look(change);
    }
    if (!lesson.how.deleteLearned) return;
    all.insert(all.end(), lesson.marked.begin(), lesson.marked.end());
    if (!all.empty()) look((*account)->deleteEmailsByUid(client, all, lesson.folder, false));
}

void BayesLearning::learnManually(bool isSpam, const BayesLearnSource& source) {
    control_.showAction("Manual learn...");
    log_.logResult("Start Manual Learn", "", true);
    if (source.fileFolder.empty())
        learnOneFolder(isSpam, source);
    else
        learnFromFiles(isSpam, source);
    tellIfFull("Manual Learn");
    log_.logResult("End Manual Learn", "", true);
    save(Origin::manual);
}

void BayesLearning::learnOneFolder(bool isSpam, const BayesLearnSource& source) {
    std::string user = "User=" + source.user + "@" + source.domain;
    const auto account = accounts_.openAccount(client, source.user, source.domain, false);
    if (!account) return fail("Manual Learn", user, account.status());

    user = "User=" + (*account)->getEmailAddress().getAddress();
    unsigned learned = 0;
    Status status = (*account)->checkUsable();
    if (status) status = learnFromFolder(**account, source.folder, {isSpam, false, 0, Origin::manual}, learned);
    if (status)
        log_.logResult("Manual Learn", user + ", Learned=" + uintToString(learned), true);
    else
        fail("Manual Learn", user, status);
}

void BayesLearning::learnFromFiles(bool isSpam, const BayesLearnSource& source) {
    control_.showAction("Manual learn from folder (searching)...");
    const auto files = findFiles(source);
    if (!files) return fail("Manual Learn", source.fileFolder, Status(MessageId::accessFailed, files.cause()));
    std::size_t learned = 0, unreadable = 0;
    for (std::size_t i = 0; i < files->size() && !control_.isCancelled(); ++i) {
        control_.showAction("Manual learn from folder (" + position(i + 1, files->size()) + ")...");
        const auto trace = traceOfFile((*files)[i]);
        const LearnedMark before = trace ? stores_.bayes.getLearned(*trace) : LearnedMark();
        if (isKind(before, isSpam) || (!before && !hasRoomFor(isSpam, Origin::manual))) continue;
        ++(trace && stores_.bayes.learnFile(isSpam, (*files)[i], *trace) ? learned : unreadable);
        if (nextSave_.isExpired()) save(Origin::manual);
    }
    if (unreadable > 0 && unreadable == files->size()) return fail("Manual Learn", "Emails=0", MessageId::accessFailed);
    log_.logResult("Manual Learn", "Emails=" + uintToString(learned), true);
}

platform::Outcome<std::vector<std::string>> BayesLearning::findFiles(const BayesLearnSource& source) const {
    const std::string folder = ensureTrailingBackslash(source.fileFolder);
    const auto files = platform::listFolder(folder, platform::Entries::files);
    if (!files) return files.cause();
    std::vector<std::string> found;
    for (std::string extension : source.extensions.items()) {
        std::erase_if(extension, [](char c) { return c == '*' || c == '.'; });
        for (const auto& file : *files)
            if (equalsNoCase(getFileExtension(file.name), extension)) found.push_back(folder + file.name);
    }
    return found;
}

void BayesLearning::reset() {
    control_.showAction("Resetting database...");
    const platform::Done deleted = stores_.bayes.reset(), loaded = stores_.bayes.load();
    log_.logResult("Manual Reset", "Delete database.", deleted ? loaded : deleted);
}

void BayesLearning::save(Origin origin) {
    control_.showAction("Saving database...");
    nextSave_.set();
    if (!stores_.saveBayes(origin))
        return control_.tellFailure(std::string(AntiSpamStores::bayesPath), MessageId::accessFailed);
    if (!stores_.bayes.isLoaded()) return;
    for (const Lesson& lesson : std::exchange(lessons_, {})) finish(lesson);
}

}  // namespace ovx
