# Set-up shared by run.sh and test.sh, which source it.

Root=$(cd "$(dirname "${BASH_SOURCE[0]}")/.." && pwd)
# Without make the link-time optimisation of g++ uses one core.
Packages_To_Build=(g++ make cmake ninja-build qt6-base-dev libgl1-mesa-dev zlib1g-dev libtinyxml2-dev)

Give_Up()
{
    echo "$*" >&2
    exit 1
}

# Runs a command with the administrator's rights, and asks first unless it already has them: REASON COMMAND...
Admin_Run()
{
    local Reason=$1 Sudo=() Answer
    shift
    if ((EUID != 0)); then
        command -v sudo >/dev/null || Give_Up "$Reason, and there is no sudo to install it with: run this as root once."
        read -r -p "$Reason. Install it with the administrator's rights? [y/N] " Answer ||
            Give_Up "$Reason, and there is nobody to ask whether to install it: run this in a terminal or as root."
        [[ $Answer == [yY]* ]] || Give_Up "$Reason, and nothing was installed."
        Sudo=(sudo)
    fi
    "${Sudo[@]}" "$@" || Give_Up "$Reason, and it could not be installed: see above."
}

Packages_Install()
{
    command -v dpkg-query >/dev/null || Give_Up "This needs Debian 12 or 13, or a relative: there is no dpkg here."
    local Package Missing=()
    for Package in "$@"; do
        dpkg-query -W -f '${db:Status-Status}\n' "$Package" 2>/dev/null | grep -qx installed || Missing+=("$Package")
    done
    ((${#Missing[@]})) || return 0
    Admin_Run "This is missing: ${Missing[*]}" env DEBIAN_FRONTEND=noninteractive sh -c \
        "apt-get update -qq && apt-get install -qq --no-install-recommends ${Missing[*]}"
}

# Configures a preset into Build/NAME and builds a target there: PRESET NAME TARGET [CMake options].
Preset_Build()
{
    local Preset=$1 Folder=$Root/Build/$2 Target=$3
    shift 3
    # It keeps no objects made with precompiled headers.
    command -v ccache >/dev/null &&
        set -- "$@" -DCMAKE_CXX_COMPILER_LAUNCHER=ccache -DCMAKE_DISABLE_PRECOMPILE_HEADERS=ON
    (cd "$Root" && cmake --preset "$Preset" -B "$Folder" "$@") || Give_Up "The build could not be configured: see above."
    cmake --build "$Folder" --target "$Target" || Give_Up "The build failed: see above."
}
