# Sourced by ./test and ./render: installs what is missing, configures and builds.
# build_tree DIR [cmake options...]   leaves a finished build in DIR or ends with one line that says why.

fail() { echo "error: $*" >&2; exit 1; }

as_root() { if [ "$(id -u)" = 0 ]; then "$@"; else sudo "$@"; fi; }

install_packages() {
    local wanted missing log=/tmp/kelo-setup-$$.log
    wanted=$(grep -v '^#' packages.txt)
    missing=$(dpkg-query -W -f='${Package} ${db:Status-Status}\n' $wanted 2>/dev/null |
        awk '$2 == "installed" { print $1 }' | sort | comm -13 - <(echo "$wanted" | sort))
    [ -z "$missing" ] && return
    command -v apt-get >/dev/null || fail "this needs Debian 12; install by hand: $(echo $missing)"
    [ "$(id -u)" = 0 ] || command -v sudo >/dev/null || fail "run as root once, or install: $(echo $missing)"
    echo "installing:" $missing
    as_root apt-get update >"$log" 2>&1 || fail "no package lists (is the network up?): see $log"
    as_root env DEBIAN_FRONTEND=noninteractive apt-get install -y --no-install-recommends $missing \
        >>"$log" 2>&1 || fail "the packages above could not be installed: see $log"
    rm -f "$log"
}

build_tree() {
    local tree=$1 log
    shift
    log=$tree/setup.log
    [ -n "${KELO_PACKAGES_CHECKED:-}" ] || install_packages
    mkdir -p "$tree"
    if [ ! -f "$tree/build.ninja" ]; then
        cmake -S . -B "$tree" -G Ninja "$@" >"$log" 2>&1 || { tail -n 20 "$log"; fail "configuring failed: see $log"; }
    fi
    if ! ninja -C "$tree" ${KELO_JOBS:+-j "$KELO_JOBS"} >"$log" 2>&1; then
        grep -m 20 -E 'error|FAILED|undefined' "$log" || tail -n 20 "$log"
        fail "the build failed: see $log"
    fi
}
