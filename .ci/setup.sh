# Shared by the commands of the repository: their --help, missing packages, configuring and building.
set -euo pipefail
command=$(realpath "$0")
cd "$(dirname "${BASH_SOURCE[0]}")/.."
jobs=${JOBS:-$(nproc)}
if [ -z "${XDG_RUNTIME_DIR:-}" ]; then # as in a container; Qt and the sound server ask for it
    export XDG_RUNTIME_DIR=/tmp/runtime-$(id -un)
    mkdir -p -m 700 "$XDG_RUNTIME_DIR"
fi

say() { echo "== $*"; }

fail() {
    echo "$*" >&2
    exit 1
}

# The comment at the top of a command is its help.
help() { sed -n '3,/^$/s/^# \{0,1\}//p' "$command"; }

# installMissing PACKAGE...
installMissing() {
    command -v dpkg-query >/dev/null || return 0 # not Debian: CMake says what it misses
    local missing
    missing=$(comm -23 <(printf '%s\n' "$@" | sort -u) \
        <(dpkg-query -W -f '${db:Status-Status} ${Package}\n' | sed -n 's/^installed //p' | sort -u))
    [ -n "$missing" ] || return 0

    say "Installing" $missing
    # Two of our commands take turns: "update" doesn't wait for another.
    local apt=(flock -o .ci env DEBIAN_FRONTEND=noninteractive apt-get -q -y -o DPkg::Lock::Timeout=600)
    if [ "$(id -u)" != 0 ]; then
        command -v sudo >/dev/null || fail "Only root can install packages and there is no sudo. As root, run:
    apt-get install" $missing
        apt=(sudo "${apt[@]}")
    fi
    "${apt[@]}" update && "${apt[@]}" install --no-install-recommends --no-remove $missing ||
        fail "The packages could not be installed. As root, try:
    apt-get install" $missing
}

# The sound libraries go with either JACK. Left to itself, apt takes JACK 1 in place of a musician's JACK 2.
jackHeaders() {
    if dpkg-query -W -f '${db:Status-Status}\n' libjack0 2>/dev/null | grep -qx installed; then
        echo libjack-dev
    else
        echo libjack-jackd2-dev
    fi
}

# build FOLDER TARGET [CMAKE-OPTION...]: configures build/FOLDER the first time, then builds the target.
build() {
    local folder=build/$1 target=$2
    shift 2
    installMissing $(sed 's/#.*//' .ci/packages) "$(jackHeaders)"
    mkdir -p "$folder"
    exec 9>"$folder/lock" # two at once would build into each other
    flock -n 9 || { say "Waiting for another command that builds $folder"; flock 9; }
    # CMake keeps both: a clone that was copied would go on building the one that it came from, with that day's flags.
    read -r CXXFLAGS <<<"${CXXFLAGS:-}" # as CMake keeps them, without blanks at their ends
    grep -qsxF "CMAKE_HOME_DIRECTORY:INTERNAL=$PWD" "$folder/CMakeCache.txt" &&
        grep -qxF "CMAKE_CXX_FLAGS:STRING=$CXXFLAGS" "$folder/CMakeCache.txt" ||
        rm -f "$folder"/{CMakeCache.txt,build.ninja}
    if [ ! -f "$folder/build.ninja" ]; then
        say "Configuring $folder"
        cmake --log-level=NOTICE -G Ninja -B "$folder" "$@"
    fi
    say "Building $folder"
    cmake --build "$folder" --target "$target" -j "$jobs"
    exec 9>&-
}

# buildRelease PROGRAM: builds build/play/PROGRAM at its fastest; silent when nothing has changed since.
buildRelease() {
    local target=${1##*/}
    if [ -x "build/play/$1" ]; then
        build play "$target" -DCMAKE_BUILD_TYPE=Release | sed -u '/^== Building/d; /Re-checking/d; /no work to do/d'
    else
        build play "$target" -DCMAKE_BUILD_TYPE=Release
    fi
}
