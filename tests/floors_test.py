"""Reads the #include lines of the sources and fails when one reaches up.

A folder includes itself and what it stands on by src/floors.txt; a test also what lies in src/testing. Nor do two
headers define types of one name: the linker would take one for the other without a word.
"""
import pathlib
import re
import sys

SYSTEM = re.compile(r"^(sys/|netinet/|arpa/|net/if|unistd\.h|fcntl\.h|dirent\.h|poll\.h|signal\.h|netdb\.h|spawn\.h|pwd\.h|dlfcn\.h)")
MAY_USE_SYSTEM = {"platform", "net", "testing"}


def read_floors(root):
    """Each floor with all that it may include. One that stands on a later floor is a KeyError."""
    floors = {}
    for name, below in re.findall(r"^(\w+):(.*)", (root / "floors.txt").read_text(), re.MULTILINE):
        floors[name] = {name}.union(*(floors[floor] for floor in below.split()))
    return floors


def wrong_arrows(root):
    floors = read_floors(root)
    for source in sorted(root.rglob("*")):
        if source.suffix not in (".h", ".cpp"):
            continue
        name = source.relative_to(root).as_posix()
        here = name.split("/")[0]
        if here not in floors:
            yield f"{name}: belongs to no floor"
            continue
        allowed = floors[here] | ({"testing"} if name.endswith("_test.cpp") else set())
        for number, line in enumerate(source.read_text(encoding="utf-8").splitlines(), 1):
            found = re.match(r'\s*#\s*include\s*(["<])([^">]+)[">]', line)
            if not found:
                continue
            if found[1] == "<":
                if SYSTEM.match(found[2]) and here not in MAY_USE_SYSTEM and "testing" not in allowed:
                    yield f"{name}:{number}: {found[2]} belongs to platform/ and net/"
            elif found[2].split("/")[0] not in allowed:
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
