# What draw, test and bench share. They run from the root of the project.
set -euo pipefail
cd "$(dirname "${BASH_SOURCE[0]}")/.."
export LC_ALL=C.UTF-8 # ImageMagick itself fails under some others

# install_packages LIST...: whatever is missing of scripts/packages/LIST.txt
install_packages() {
    local list package missing=() sudo=()
    if ! command -v dpkg-query >/dev/null; then
        echo "Not a Debian system: see scripts/packages for what has to be installed." >&2
        return
    fi
    for list in "$@"; do
        for package in $(grep -v '^#' "scripts/packages/$list.txt"); do
            [[ $(dpkg-query -W -f '${db:Status-Status}' "$package" 2>/dev/null) == installed* ]] || missing+=("$package")
        done
    done
    ((${#missing[@]})) || return 0
    ((EUID == 0)) || sudo=(sudo)
    "${sudo[@]}" apt-get update -qq
    "${sudo[@]}" env DEBIAN_FRONTEND=noninteractive apt-get install -y -qq --no-install-recommends "${missing[@]}"
}

# configure PRESET [OPTION...]; with TOVIX_STRICT=ON, warnings are errors
configure() {
    cmake --preset "$@" -DCMAKE_COMPILE_WARNING_AS_ERROR="${TOVIX_STRICT:-OFF}" --log-level=WARNING >/dev/null
}
