#!/usr/bin/env bash
# Installs what is missing, builds everything and runs the tests, plain and under the sanitizers.
source "$(dirname "${BASH_SOURCE[0]}")/Tools/Setup.sh"

export QT_QPA_PLATFORM=offscreen
Packages_Install "${Packages_To_Build[@]}" libgtest-dev libbenchmark-dev ffmpeg sox locales
locale -a | grep -qix 'de_DE\.utf-\?8' ||
    Admin_Run "This is missing: the German locale" localedef -i de_DE -f UTF-8 de_DE.UTF-8

for Preset in release sanitize; do
    Preset_Build "$Preset" "$Preset" all
done
for Preset in release sanitize; do
    ctest --test-dir "$Root/Build/$Preset" --parallel "$(nproc)" --output-on-failure --no-tests=error || exit 1
done
