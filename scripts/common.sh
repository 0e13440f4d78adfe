# What draw, test and bench share. They run from the root of the project.
set -euo pipefail
cd "$(dirname "${BASH_SOURCE[0]}")/.."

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

# configure PRESET [OPTION...]
configure() {
    cmake --preset "$@" --log-level=WARNING >/dev/null
}
