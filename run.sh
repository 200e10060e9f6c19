#!/usr/bin/env bash
# Installs what is missing, builds the program and starts it. Of the arguments only the options of Qt have an effect,
# such as "-style windows".
source "$(dirname "${BASH_SOURCE[0]}")/Tools/Setup.sh"

[[ $DISPLAY || $WAYLAND_DISPLAY || $QT_QPA_PLATFORM ]] || Give_Up "There is no desktop here to show the window on."
Packages_Install "${Packages_To_Build[@]}"
Preset_Build release run Vorlisk -DVORLISK_TESTS=OFF -DCMAKE_COMPILE_WARNING_AS_ERROR=OFF
exec "$Root/Build/run/Source/GUI/Qt/Vorlisk" "$@"
