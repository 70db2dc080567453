"""How much memory this machine has, and how many compilers that is enough for.

    memory.py     prints their number
"""
import os
import pathlib
import re

COMPILER = 1.1 * 2**30  # what the largest of them takes


def memory_of(machine, which="MemTotal"):
    """In bytes; that of a container is what its control groups leave it. `machine` is the root of its files."""
    sizes = [int(re.search(rf"^{which}: +(\d+)", (machine / "proc/meminfo").read_text(), re.MULTILINE)[1]) * 1024]
    for group in re.findall(r"^\d+:(?:|.*\bmemory\b.*):/(.*)$", (machine / "proc/self/cgroup").read_text(), re.MULTILINE):
        for level in pathlib.Path(group), *pathlib.Path(group).parents:
            for limit in f"{level}/memory.max", f"memory/{level}/memory.limit_in_bytes":
                file = machine / "sys/fs/cgroup" / limit
                if file.is_file() and (text := file.read_text().strip()).isdecimal():
                    sizes.append(int(text))
    return min(sizes)


def compilers_at_once(machine, cores):
    return max(1, min(cores, int(memory_of(machine, "MemAvailable") / COMPILER)))


if __name__ == "__main__":
    print(compilers_at_once(pathlib.Path("/"), len(os.sched_getaffinity(0))))
