"""Brings the calls and results in docs/script-methods.md up to date with the tables of script methods.

Only the sentences there are written by hand. Give a new method its line in the section where it belongs, such as
"| `Name` | | what it does |", and run this. With --check it changes nothing, and fails if it would.
"""
import pathlib
import re
import sys

ROOT = pathlib.Path(__file__).parents[2]
PAGE = ROOT / "docs/script-methods.md"
ROW = re.compile(r'SCRIPT_METHOD(?:_OR)?\((\w+)|Method<(\w+)(?:<(.*)>)?(?:, [^>"]+)?>\("(\w+)"\)|DIALOG_METHOD\((\w+)')
LINE = re.compile(r"^\| `(\w+)[^`]*` \|[^|]*\|", re.M)

# What a parameter that stands for several arguments, or for none, is called in a script.
HANDLES = {
    "CProject": "", "Channel": "channel", "ChannelLevel": "channel, level", "ScriptDevice": "device", "ScriptUnit": "unit",
    "OfflineReader": "reader", "OfflineWriter": "writer", "HeldGroup": "group", "GraphCursor": "cursor",
    "ScriptDialog": "dialog", "DialogUniversalInput": "dialog", "QRect": "x, y, width, height", "SWCmdArrayInfo": "list",
    "ListedCommand": "list, command", "SWCommandInfo": "list, command",
}
RESULTS = {
    "void": "", "bool": "1 or 0", "int": "number", "float": "number", "double": "number", "QString": "text",
    "OleDate": "date", "vbs::Value": "value",
}


def find(function, texts):
    """Result and parameters of the function's first declaration."""
    pattern = re.compile(rf"^ *(?:inline |static )*([\w:]+)[ &]+{function}\(([^()]*)\)(?: const)?\s*[{{;]", re.M)
    for text in texts:
        if found := pattern.search(text):
            return found.groups()
    sys.exit(f"{function} has no declaration")


def arguments(parameters):
    for parameter in filter(None, re.split(r",\s*", parameters)):
        kind, name = re.fullmatch(r"(?:const )?([\w:]+)[ &]*(\w*)", parameter.strip()).groups()
        yield HANDLES[kind] if kind in HANDLES else name or ('""' if kind == "QString" else "0")


def methods():
    own = "src/features/scripting/**/*.h"
    headers = [file.read_text() for pattern in (own, "src/**/*.h") for file in sorted(ROOT.glob(pattern))]
    for file in sorted(ROOT.glob("src/features/scripting/**/*_methods.cpp")):
        text = file.read_text()
        for plain, function, template, name, dialog in ROW.findall(text):
            if dialog == "member":  # the macro itself
                continue
            result, parameters = find(dialog or plain or function, headers if dialog else [text, *headers])
            if dialog:
                name, parameters = "Dialog" + dialog, "ScriptDialog& dialog, " + parameters
            if result == "Result":
                result = template.split(",")[0]
            yield plain or name, ", ".join(filter(None, arguments(parameters))), RESULTS[result]


def main():
    rows = {name: f"| `{name}({call})` | {result} |" for name, call, result in methods()}
    page = PAGE.read_text()
    listed = [match[1] for match in LINE.finditer(page)]
    faults = [f"there is no method {name}" for name in listed if name not in rows]
    faults += [f"{name} has no line" for name in rows if name not in listed]
    updated = LINE.sub(lambda match: rows.get(match[1], match[0]), page)
    if "--check" not in sys.argv:
        PAGE.write_text(updated)
    elif updated != page:
        faults.append("calls have changed: run scripts/lib/script_methods.py")
    return "\n".join(f"{PAGE}: {fault}" for fault in faults) or None


if __name__ == "__main__":
    sys.exit(main())
