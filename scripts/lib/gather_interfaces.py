"""Writes a header that lists every upward interface of the program, for the test that finds them connected. An
interface is whatever `Connected<>` or `IsConnected<>` is asked for, and every class with virtual functions in
engine/hooks/."""
import pathlib
import re
import sys

USE = re.compile(r"Connected<(\w+)>")
DEFINITION = re.compile(r"^(?:class|struct) (\w+)(?: : [^;{]*)? \{$(.*?)^\};", re.MULTILINE | re.DOTALL)


def main(root, target):
    names, homes = set(), {}
    for file in [*root.rglob("*.h"), *root.rglob("*.cpp")]:
        path = file.relative_to(root).as_posix()
        source = file.read_text(errors="replace")
        names.update(USE.findall(source))
        for name, body in DEFINITION.findall(source) if file.suffix == ".h" else []:
            homes[name] = path
            if path.startswith("engine/hooks/") and "virtual ~" in body:
                names.add(name)
    names = sorted(names & homes.keys())  # the others are template parameters
    lines = ["#pragma once", '#include "common/connector.h"', "#include <map>"]
    lines += sorted({f'#include "{homes[name]}"' for name in names})
    lines += ["inline const std::map<QString, bool (*)()> AllInterfaces{"]
    lines += [f'    {{"{name}", IsConnected<{name}>}},' for name in names]
    text = "\n".join([*lines, "};", ""])
    if not target.exists() or target.read_text() != text:
        target.write_text(text)


main(pathlib.Path(sys.argv[1]), pathlib.Path(sys.argv[2]))
