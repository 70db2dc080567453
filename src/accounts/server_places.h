#pragma once
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "accounts/registry/record_places.h"
namespace ovx {

// Every kind of place on disk that is the server's own. The table in server_places.cpp says where the fixed ones are;
// settings name the pages, directories and spam traps, the registry names the rest.
enum class ServerPlace {
    none,
    programs,  // with the administrator's pages
    settings,
    texts,
    downloadHistories,
    registry,
    certificates,
    dkimKeys,
    antiSpamData,
    logs,
    outgoingMail,
    acceptedMail,
    blockedAddresses,
    working,  // where files come and go
    mailPages,
    directories,
    spamTraps,
    memberFiles,
    allowLists,
};

// A file among the settings that says what has been on this machine's disks. It goes to no other.
inline constexpr std::string_view accountRootNote = "accountroot.txt";

// A place as it is now: a backup takes its files from there, and a restore writes nowhere else.
struct PlaceOnDisk {
    enum Reach { file, folder, tree };  // folder: without its sub-folders
    std::string path;
    Reach reach = folder;
    std::string item = {};  // what people call it: a mailing list's address, a page folder as the settings have it
    bool mayBeAbsent = false;
};

struct PlacesInSettings {
    std::vector<std::string> mailPages, directories;
    std::string spamTraps;
};

// Which files are the server's own, and so may be written by nobody but the server and a restore of the same kind.
// Making one looks where the places really lie; keep it for the length of a job.
class ServerPlaces {
public:
    ServerPlaces(std::string_view configurationRoot, std::string_view accountRoot, PlacesInSettings named,
                 std::shared_ptr<const Registry> registry);

    enum class Kind {
        none,     // free for everybody
        own,      // one of the server's places, in it or around it
        working,  // inside a folder where files come and go
    };
    // Of a file or folder, which need not exist. Links are resolved, and letter case does not count. What the registry
    // names does not count here, nor do places of the kind `except`.
    Kind kindOf(std::string_view path, ServerPlace except = ServerPlace::none) const;

    bool isAround(std::string_view folder) const;  // holds one of the server's places, and perhaps other things too

    // Whether nothing that an administrator names may be written there: also for a mailbox, a list's file and whatever
    // else the registry names. The first question costs a walk over all records.
    bool include(std::string_view path, ServerPlace except = ServerPlace::none) const;
    const RecordPlaces& records() const;

    std::vector<PlaceOnDisk> find(ServerPlace place) const;

private:
    struct Place {
        ServerPlace place;
        std::string path;  // where it really lies, with a trailing "\"
        Kind inside;
    };
    void add(ServerPlace place, std::string_view path, Kind inside);

    std::string configurationRoot_, accountRoot_;
    PlacesInSettings named_;
    std::shared_ptr<const Registry> registry_;
    std::string realConfigurationRoot_;  // as a place's path
    std::vector<Place> places_;
    mutable std::shared_ptr<const RecordPlaces> records_;  // once they were asked for
};

}  // namespace ovx
