# Shared by the scripts. PRESET chooses the build: release (default), quick (unoptimised), debug, sanitize or threads.
set -euo pipefail

root=$(cd "$(dirname "${BASH_SOURCE[0]}")/../.." && pwd)
preset=${PRESET:-release}
bin=$root/build/$preset/bin

# Installs the packages of a list that are missing, as root or through sudo. Further arguments go before the command.
install_packages() {
    local package missing=() as_root=()
    for package in $(grep -v '^#' "$1"); do
        [[ $(dpkg-query -W -f '${db:Status-Status}\n' "$package" 2>/dev/null) == installed* ]] || missing+=("$package")
    done
    ((${#missing[@]})) || return 0
    ((EUID == 0)) || as_root=(sudo)
    echo "Installing ${missing[*]}"
    "${as_root[@]}" apt-get update -qq
    "${as_root[@]}" "${@:2}" env DEBIAN_FRONTEND=noninteractive \
        apt-get install -y -qq --no-install-recommends "${missing[@]}"
}

# Installs the servers that tests start under Node.js, into the build folder.
install_node_peers() {
    local source=$root/tests/support/node target=$root/build
    ! cmp -s "$source/package-lock.json" "$target/installed-lock.json" || return 0
    command -v npm >/dev/null || install_packages <(printf '%s\n' nodejs npm)
    mkdir -p "$target"
    cp "$source"/package*.json "$target"
    (
        cd "$target"
        npm ci --ignore-scripts --no-audit --no-fund --loglevel error
        # The S7 server is a library that is compiled here, against the headers that come with Debian's npm.
        npm_config_build_from_source=true npm_config_nodedir=/usr JOBS=${JOBS:-$(nproc)} \
            npm rebuild node-snap7 --loglevel error
    )
    cp "$source/package-lock.json" "$target/installed-lock.json"
}

# Everything that tests start: packages whose services stay off, and the servers under Node.js. One of those is
# compiled, so the packages for building come along.
install_test_peers() {
    install_packages "$root/scripts/packages.txt" "$root/scripts/lib/without_services"
    install_node_peers
}

# Builds the given targets, or everything. With tests=OFF nothing is installed that only tests need.
build() {
    local tests=${tests:-ON} end='Only for running the tests' cache=build/$preset/CMakeCache.txt
    [[ $tests == ON ]] || end='Building the tests'
    install_packages <(sed "/^# $end/,\$d" "$root/scripts/packages.txt")
    (
        cd "$root"
        if [[ ! -f build/$preset/build.ninja ]] ||
            { [[ $tests == ON ]] && { grep -q '^BUILD_TESTING:BOOL=OFF' "$cache" ||
                ! grep -qxF "ZELK_TEST_FILES:STRING=${ZELK_TEST_FILES:-}" "$cache"; }; }; then
            cmake --preset "$preset" -DBUILD_TESTING="$tests" -DZELK_TEST_FILES="${ZELK_TEST_FILES:-}"
        fi
        cmake --build --preset "$preset" --parallel "${JOBS:-$(nproc)}" ${1:+--target "$@"}
    )
}
