"""Writes the table of all numbered texts, sorted by number, from the texts.h files of the source tree."""
import pathlib
import re
import sys

DEFINITION = re.compile(r'constexpr\s+Text\s+(\w+)\s*=?\s*\{\s*(\d+)\s*,\s*((?:"(?:[^"\\]|\\.)*"\s*)+)\}')


def main(root, target):
    homes, wordings, faults = {}, {}, []
    for file in sorted(root.rglob("texts.h")):
        for name, number, wording in DEFINITION.findall(file.read_text()):
            if name in homes:
                faults.append(f"{file}: error: text::{name} is also defined in {homes[name]}")
            if int(number) in wordings:
                faults.append(f"{file}: error: text {number} is defined twice; move it down to a folder that both may use")
            homes[name] = file
            wordings[int(number)] = wording
    if faults:
        return "\n".join(faults)
    rows = "".join(f"    Text{{{number}, {wording}}},\n" for number, wording in sorted(wordings.items()))
    target.write_text(
        '#include "common/text.h"\n\n#include <array>\n\n'
        f"static constexpr std::array<Text, {len(wordings)}> table{{\n{rows}}};\n\n"
        "std::span<const Text> BuiltInTexts()\n{\n    return table;\n}\n"
    )
    return None


sys.exit(main(pathlib.Path(sys.argv[1]), pathlib.Path(sys.argv[2])))
