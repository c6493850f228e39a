"""Fails when a source file includes something that its folder may not use (see docs/architecture.md), or when two
files define a type of the same name, which the linker would silently merge."""
import graphlib
import pathlib
import re
import sys

# In each of these lists an entry may use only those before it.
FLOORS = ["platform", "common", "engine", "toolkit", "workbench", "drivers", "features", "app"]
TARGETS = ["platform", "common", "engine", "paint", "ui", "app"]
ENGINE_FOLDERS = ["thermal", "devices", "project", "acquisition"]
FEATURES = [
    "vbscript",
    "printing",
    "import",
    "user_admin",
    "analysis",
    "audit_window",
    "trend",
    "alarms",
    "value_windows",
    "thermal",
    "export",
    "consumption",
    "window_layouts",
    "batch",
    "screens",
    "plc_editor",
    "device_manager",
    "acquisition_manager",
    "project_editor",
    "print_jobs",
    "explorer",
    "sql_logging",
    "cloud",
    "external_control",
    "remote",
    "plugins",
    "scripting",
    "automation",
    "web",
    "settings_sheet",
]
OS_HEADER = re.compile(
    r"(sys|linux|net|netinet|arpa|asm|openssl)/"
    r"|(unistd|fcntl|termios|poll|dlfcn|pthread|netdb|dirent|iconv|execinfo|pwd|ifaddrs|signal|ffi)\.h$"
)
INCLUDE = re.compile(r'^\s*#\s*include\s*([<"])([^>"]+)', re.MULTILINE)
NAMESPACE = re.compile(r"^namespace (\w*) ?\{.*?^\} // namespace ?\1$", re.MULTILINE | re.DOTALL)
TYPE = re.compile(r"^(?:struct|class|enum|enum class) (\w+)(?: final)?(?: : [^;{]*)? \{", re.MULTILINE)


def target_of(path):
    """As cmake/layers.cmake decides it."""
    floor = path.split("/")[0]
    if floor in ("platform", "common"):
        return floor
    if path.startswith("app/engine/") or path.endswith("/texts.h"):
        return "engine"
    if floor == "app":
        return "app"
    if "/paint/" in path:
        return "paint"
    return "ui" if floor in ("toolkit", "workbench") or "/ui/" in path else "engine"


def folder_of(path, floor):
    """The folder right below that floor, if the file lies in one."""
    parts = path.split("/")
    return parts[1] if parts[0] == floor and len(parts) > 2 else None


def comes_later(order, own, other):
    return own in order and other in order and order.index(other) > order.index(own)


def place_fault(path):
    floor = path.split("/")[0]
    if floor not in FLOORS:
        return "lies on no floor"
    if floor == "engine" and target_of(path) != "engine":
        return "the engine holds no widgets and no painters"
    if floor == "features" and folder_of(path, floor) not in FEATURES:
        return "its feature is missing from the list in check_layers.py"
    return None


def include_fault(path, bracket, header):
    is_own = header.split("/")[0] in FLOORS
    if bracket == "<" and not is_own:
        foreign = OS_HEADER.match(header) and not path.startswith("platform/")
        return "system headers belong in platform/" if foreign else None
    if header.endswith(".moc"):
        return None
    if ".." in header or not is_own:
        return "include from the root of src/"
    if header == "drivers/driver_list.h" and folder_of(path, "drivers"):
        return "the list of drivers stands above them"
    for order, own, other in [
        (FLOORS, path.split("/")[0], header.split("/")[0]),
        (ENGINE_FOLDERS, folder_of(path, "engine"), folder_of(header, "engine")),
        (FEATURES, folder_of(path, "features"), folder_of(header, "features")),
    ]:
        if comes_later(order, own, other):
            return f"{own}/ may not use {other}/"
    if comes_later(TARGETS, target_of(path), target_of(header)) and not header.endswith("/texts.h"):
        return f"the {target_of(path)} target may not use the {target_of(header)} target"
    return None


def circle_fault(uses):
    try:
        graphlib.TopologicalSorter(uses).prepare()
    except graphlib.CycleError as error:
        return f"src/drivers: error: includes run in a circle: {', '.join(error.args[1])}"
    return None


def main(root):
    faults, homes, driver_uses = [], {}, {}
    for file in sorted([*root.rglob("*.h"), *root.rglob("*.cpp")]):
        path = file.relative_to(root).as_posix()
        source = file.read_text(errors="replace")
        if reason := place_fault(path):
            faults.append(f"src/{path}: error: {reason}")
        for name in TYPE.findall(NAMESPACE.sub("", source)):
            if homes.setdefault(name, path) != path:
                faults.append(f"src/{path}: error: {name} is also defined in src/{homes[name]}")
        for bracket, header in INCLUDE.findall(source):
            if reason := include_fault(path, bracket, header):
                faults.append(f"src/{path}: error: includes {header}: {reason}")
            own, other = folder_of(path, "drivers"), folder_of(header, "drivers")
            if own and other and own != other:
                driver_uses.setdefault(own, set()).add(other)
    if reason := circle_fault(driver_uses):
        faults.append(reason)
    return "\n".join(faults) or None


sys.exit(main(pathlib.Path(sys.argv[1])))
