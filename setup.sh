# Sourced by ./render, ./test and ./list-plugins: installs what is missing, configures and builds.
#   configure_tree DIR [cmake options...]
#   build_tree DIR [targets...]          no targets: everything
# Both end the script with one line that says why when something fails. KELO_JOBS limits the jobs at a time.

fail() { echo "error: $*" >&2; exit 1; }

# What Ctrl-C stops has not failed.
trap 'exit 130' INT

# The comment at the top of the command, by a path that holds in any folder.
command_file=$(readlink -f "$0")
show_help() { sed -n '1d; /^#/!q; s/^# //p' "$command_file"; exit; }

# With sudo the packages are root's business; the build belongs to the user who asked.
start_as_owner() {
    [ "$(id -u)" = 0 ] && [ "${SUDO_UID:-0}" != 0 ] && [ "$(stat -c %u "$here")" = "$SUDO_UID" ] || return 0
    (cd "$here" && install_packages)
    exec sudo -E -H -u "#$SUDO_UID" -- "$command_file" "$@"
}

as_root() { if [ "$(id -u)" = 0 ]; then "$@"; else sudo "$@"; fi; }

install_packages() {
    local wanted missing log=/tmp/kelo-setup-$$.log
    wanted=$(grep -v '^#' packages.txt | sort)
    # dpkg-query fails when it does not know one of them
    missing=$({ dpkg-query -W -f='${Package} ${db:Status-Status}\n' $wanted 2>/dev/null || true; } |
        awk '$2 == "installed" { print $1 }' | sort -u | comm -13 - <(echo "$wanted"))
    [ -n "$missing" ] || return 0
    missing=$(echo $missing)
    command -v apt-get >/dev/null || fail "this needs Debian 12; install by hand: $missing"
    [ "$(id -u)" = 0 ] || command -v sudo >/dev/null ||
        fail "packages are missing; as root run: apt-get install --no-install-recommends $missing"
    echo "installing: $missing"
    as_root apt-get update >"$log" 2>&1 || true # old lists may do; if not, installing says so
    as_root env DEBIAN_FRONTEND=noninteractive apt-get -o DPkg::Lock::Timeout=300 install -y \
        --no-install-recommends $missing >>"$log" 2>&1 ||
        fail "the packages above could not be installed (is the network up?): see $log"
    rm -f "$log"
}

# A tree that somebody else has built, and that only they may change.
is_foreign() { [ -f "$1/build.ninja" ] && [ ! -w "$1" ]; }

configure_tree() {
    local tree=$1 log=$1/setup.log
    local special='[][";#*|$\<>?:,]' # characters that cmake, the linker or Python would misread
    shift
    [[ ! $PWD =~ $special ]] || fail "cannot build in $PWD: rename the folder that has a ${BASH_REMATCH[0]} in its name"
    install_packages
    ! is_foreign "$tree" || return 0
    mkdir -p "$tree" || fail "cannot write to $PWD"
    # In a folder that was moved or copied, the build still names the sources in the old place. And cmake goes on
    # where its look at the compiler's ABI has failed, but then no file would compile.
    if [ -f "$tree/build.ninja" ] && grep -sqxF "CMAKE_HOME_DIRECTORY:INTERNAL=$PWD" "$tree/CMakeCache.txt"; then
        ninja -C "$tree" build.ninja # runs cmake where its files or the lists of sources have changed
    else
        rm -f "$tree"/{build.ninja,CMakeCache.txt} # the cache keeps what has failed, even if for lack of memory
        cmake -S . -B "$tree" -G Ninja "$@"
    fi >"$log" 2>&1 && ! grep -q 'CXX compiler ABI info - failed' "$log" && return
    rm -f "$tree/build.ninja" # what a failed configure leaves counts as new
    grep -A 5 'CMake Error' "$log" >&2 || grep 'ABI info - failed' "$log" >&2 || tail -n 20 "$log" >&2
    fail "configuring failed: see $log"
}

# Ninja's steps as one line that changes in a terminal, and as a line every 20 seconds elsewhere.
# A build that is over within two seconds says nothing.
show_progress() {
    local line due=$((SECONDS + 2)) shown=
    while IFS= read -r line; do
        [[ $line =~ ^\[([0-9]+)/([0-9]+)\] ]] && [ "$SECONDS" -ge "$due" ] || continue
        line="building: step ${BASH_REMATCH[1]} of ${BASH_REMATCH[2]}"
        if [ -t 2 ]; then
            printf '\r%s\033[K' "$line"
            shown=1
        else
            echo "$line"
            due=$((SECONDS + 20))
        fi
    done >&2
    [ -z "$shown" ] || printf '\r\033[K' >&2
}

build_tree() {
    local tree=$1 log=$1/setup.log
    shift
    if is_foreign "$tree"; then
        # by another name the file is not checked itself, which would write
        ninja -C "$tree" -f <(cat "$tree/build.ninja") -n "$@" | grep -q 'no work to do' ||
            fail "$PWD/$tree is not up to date, and belongs to $(stat -c %U "$tree"): ask them to run this"
        return 0
    fi
    (set -o pipefail; ninja -C "$tree" ${KELO_JOBS:+-j "$KELO_JOBS"} "$@" 2>&1 | tee "$log" | show_progress) && return
    grep -m 20 -E 'error[: ]|FAILED|undefined' "$log" >&2 || tail -n 20 "$log" >&2
    fail "the build failed: see $log"
}
