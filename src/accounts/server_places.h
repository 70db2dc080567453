#pragma once
#include <string>
#include <string_view>
#include <vector>
namespace ovx {

// The places on disk that are the server's own, whatever its settings and its registry hold. Making one looks where
// they really lie; keep it for the length of a job, and each question costs one look at its path.
class ServerPlaces {
public:
    ServerPlaces(std::string_view configurationRoot, std::string_view accountRoot);

    enum class Kind {
        none,
        // A program, a settings or registry file or a lock file; anything among the texts, keys, logs, anti-spam data,
        // queue and spool; and every folder that holds one of the server's places.
        own,
        working,  // inside a folder where files come and go: "temp\", "scan\", the directories' compiled files
    };
    // Of a file or folder, which need not exist. Links are resolved, and letter case does not count.
    Kind kindOf(std::string_view path) const;

private:
    struct Place {
        std::string path;  // where it really lies, with a trailing "\"
        Kind inside;
    };
    void add(std::string_view path, Kind inside);

    std::string configurationRoot_;  // as a place's path
    std::vector<Place> places_;
};

}  // namespace ovx
