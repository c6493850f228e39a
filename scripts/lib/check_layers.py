"""Fails when a source file includes something that its layer may not use (see docs/architecture.md)."""
import pathlib
import re
import sys

LAYERS = ["platform", "common", "engine", "paint", "ui", "app"]
# Inside the engine includes point one way: acquisition to project to devices/core.
ENGINE_ORDER = ["devices/core/", "project/", "acquisition/"]
OS_HEADER = re.compile(
    r"(sys|linux|net|netinet|arpa|asm|openssl)/"
    r"|(unistd|fcntl|termios|poll|dlfcn|pthread|netdb|dirent|iconv|execinfo|pwd|ifaddrs|signal|ffi)\.h$"
)
INCLUDE = re.compile(r'^\s*#\s*include\s*([<"])([^>"]+)', re.MULTILINE)


def layer_of(path):
    top = path.split("/")[0]
    if top in ("platform", "common", "app"):
        return top
    if re.search(r"^ui/toolkit/draw/|/paint/", path):
        return "paint"
    if re.search(r"^(ui|views|print|devices/manager)/|/ui/", path):
        return "ui"
    return "engine"


def engine_rank(path):
    ranks = [rank for rank, folder in enumerate(ENGINE_ORDER) if path.startswith(folder)]
    return ranks[0] if ranks and layer_of(path) == "engine" else None


def fault(path, bracket, header):
    if bracket == "<":
        return "system headers belong in platform/" if OS_HEADER.match(header) and layer_of(path) != "platform" else None
    if ".." in header:
        return "include from the root of src/"
    if "/" not in header:
        return None
    if LAYERS.index(layer_of(header)) > LAYERS.index(layer_of(path)):
        return f"the {layer_of(path)} layer may not use the {layer_of(header)} layer"
    own, other = engine_rank(path), engine_rank(header)
    if own is not None and other is not None and other > own:
        return f"{ENGINE_ORDER[own]} may not use {ENGINE_ORDER[other]}"
    return None


def main(root):
    faults = []
    for file in sorted([*root.rglob("*.h"), *root.rglob("*.cpp")]):
        path = file.relative_to(root).as_posix()
        for bracket, header in INCLUDE.findall(file.read_text(errors="replace")):
            if reason := fault(path, bracket, header):
                faults.append(f"src/{path}: error: includes {header}: {reason}")
    return "\n".join(faults) or None


sys.exit(main(pathlib.Path(sys.argv[1])))
