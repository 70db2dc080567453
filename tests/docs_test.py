"""Fails where README.md or docs/ links to a page or heading that is not there, or names a setting that the server lacks."""
import pathlib
import re
import sys


def words_of_the_server(root):
    sources = [file for folder in ("src", "scripts", "packaging") for file in (root / folder).rglob("*")
               if file.is_file() and file.suffix != ".pyc" and not file.stem.endswith("_test")]
    return {word for file in sources for word in re.findall(r"\w+", file.stem + " " + file.read_text())}


def anchors_of(page):
    headings = re.findall(r"^#+ (.*)", page.read_text(), re.MULTILINE)
    return {re.sub(r"[^\w\- ]", "", heading.lower()).replace(" ", "-") for heading in headings}


def broken_links(page):
    for target, anchor in re.findall(r"\]\(([^:)#\s]*)(?:#([^)\s]*))?\)", page.read_text()):
        there = page.parent / target if target else page
        if not there.exists():
            yield f"{target} is not there"
        elif anchor and anchor not in anchors_of(there):
            yield f"{target}#{anchor} is no heading"


def unknown_names(page, known):
    text = page.read_text()
    settings = [name for block in re.findall(r"^```ini\n(.*?)^```", text, re.MULTILINE | re.DOTALL)
                for name in re.findall(r"^ *(?:\{ )?(\w+)", block, re.MULTILINE)]
    names = re.findall(r"`([a-z0-9]{7,})(?:=[^`]*|\.ini)?`", text)  # a shorter one may be any word
    return [f"the server knows no {name}" for name in settings + names if name not in known]


def main():
    root = pathlib.Path(sys.argv[1])
    known = words_of_the_server(root)
    wrong = [f"{page.relative_to(root)}: {what}" for page in (root / "README.md", *sorted((root / "docs").glob("*.md")))
             for what in (*broken_links(page), *unknown_names(page, known))]
    print("\n".join(wrong) or "every link leads somewhere")
    return 1 if wrong else 0


if __name__ == "__main__":
    sys.exit(main())
