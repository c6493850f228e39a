"""Fails when a source file includes something that its layer may not use (see docs/architecture.md), or when two
files define a type of the same name, which the linker would silently merge."""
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
NAMESPACE = re.compile(r"^namespace (\w*) ?\{.*?^\} // namespace ?\1$", re.MULTILINE | re.DOTALL)
TYPE = re.compile(r"^(?:struct|class|enum|enum class) (\w+)(?: final)?(?: : [^;{]*)? \{", re.MULTILINE)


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
    faults, homes = [], {}
    for file in sorted([*root.rglob("*.h"), *root.rglob("*.cpp")]):
        path = file.relative_to(root).as_posix()
        source = file.read_text(errors="replace")
        for name in TYPE.findall(NAMESPACE.sub("", source)):
            if homes.setdefault(name, path) != path:
                faults.append(f"src/{path}: error: {name} is also defined in src/{homes[name]}")
        for bracket, header in INCLUDE.findall(source):
            if reason := fault(path, bracket, header):
                faults.append(f"src/{path}: error: includes {header}: {reason}")
    return "\n".join(faults) or None


sys.exit(main(pathlib.Path(sys.argv[1])))
