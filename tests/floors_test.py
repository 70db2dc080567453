"""Reads the #include lines of the sources and fails when one reaches up.

A folder stands on those of lower floors and on its own; services of one floor never include each other. Nor do two
headers define types of one name: the linker would take one for the other without a word.
"""
import pathlib
import re
import sys

FLOORS = [
    ["platform"],
    ["core"],
    ["message/address"],
    ["net"],
    ["*/records"],
    ["net/service"],
    ["net/http"],
    ["message"],
    ["store"],  # beside accounts/, which may use it; never the other way round
    ["accounts"],
    ["smtp", "filtering", "delivery", "access", "retrieval", "ldap", "webmail"],
    ["server"],
    ["tools"],
    ["remoteadmin"],
    ["gui"],
    ["loader", "helpers"],
    ["programs"],
]
LEVEL = {folder: level for level, folders in enumerate(FLOORS) for folder in folders}
SYSTEM = re.compile(r"^(sys/|netinet/|arpa/|net/if|unistd\.h|fcntl\.h|dirent\.h|poll\.h|signal\.h|netdb\.h|spawn\.h|pwd\.h)")
MAY_USE_SYSTEM = {"platform", "net"}


def folder_of(path):
    """The longest known folder that the path lies in."""
    parts = path.split("/")[:-1]
    if "records" in parts:
        return "*/records"
    for length in range(len(parts), 0, -1):
        if "/".join(parts[:length]) in LEVEL:
            return "/".join(parts[:length])
    return None


def wrong_arrows(root):
    for source in sorted(root.rglob("*")):
        if source.suffix not in (".h", ".cpp"):
            continue
        name = source.relative_to(root).as_posix()
        here = folder_of(name)
        if here is None:
            yield f"{name}: belongs to no floor"
            continue
        is_test = name.endswith("_test.cpp")
        for number, line in enumerate(source.read_text(encoding="utf-8").splitlines(), 1):
            found = re.match(r'\s*#\s*include\s*(["<])([^">]+)[">]', line)
            if not found:
                continue
            if found[1] == "<":
                if SYSTEM.match(found[2]) and here not in MAY_USE_SYSTEM and not is_test:
                    yield f"{name}:{number}: {found[2]} belongs to platform/ and net/"
                continue
            there = folder_of(found[2])
            if there is None:
                yield f"{name}:{number}: {found[2]} is not a path below src/"
            elif there != here and LEVEL[there] >= LEVEL[here]:
                yield f"{name}:{number}: {here} includes {found[2]}"


def repeated_types(root):
    places = {}
    for header in sorted(root.rglob("*.h")):
        for name in re.findall(r"^(?:class|struct) (\w+)(?: final)?(?: :[^:].*)? \{", header.read_text(), re.MULTILINE):
            if name in places:
                yield f"{name} is defined in {places[name]} and in {header.relative_to(root)}"
            places[name] = header.relative_to(root)


def main():
    root = pathlib.Path(sys.argv[1])
    wrong = list(wrong_arrows(root)) + list(repeated_types(root))
    print("\n".join(wrong) or "every arrow points down")
    return 1 if wrong else 0


if __name__ == "__main__":
    sys.exit(main())
