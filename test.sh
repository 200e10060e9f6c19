#!/usr/bin/env bash
# Installs what is missing, checks the sources, builds everything and runs the tests, plain and under the sanitizers.
source "$(dirname "${BASH_SOURCE[0]}")/Tools/Setup.sh"

export QT_QPA_PLATFORM=offscreen
Packages_Install "${Packages_To_Build[@]}" libgtest-dev ffmpeg sox locales clang-format-19 clang-tidy-19
locale -a | grep -qix 'de_DE\.utf-\?8' ||
    Admin_Run "This is missing: the German locale" localedef -i de_DE -f UTF-8 de_DE.UTF-8

find "$Root"/{Benchmark,Fuzz,Source,Test} -name '*.cpp' -o -name '*.h' |
    xargs -d '\n' clang-format-19 --dry-run -Werror ||
    Give_Up "The format is not the project's. This mends it: clang-format-19 -i FILE"

Preset_Build debug check KeruloLib_Tables -DCMAKE_CXX_COMPILER=clang++-19 -DCMAKE_DISABLE_PRECOMPILE_HEADERS=ON \
    -DVORLISK_GUI=OFF -DVORLISK_TESTS=OFF
run-clang-tidy-19 -quiet -p "$Root/Build/check" /Source/ 2>&1 |
    sed -E '/^Running clang-tidy |^\[.*\] clang-tidy-19 |^[0-9]+ .* generated\.$|^$/d'
((PIPESTATUS[0] == 0)) || Give_Up "clang-tidy found faults: see above."

for Preset in release sanitize; do
    Preset_Build "$Preset" "$Preset" all
done
for Preset in release sanitize; do
    ctest --test-dir "$Root/Build/$Preset" --parallel "$(nproc)" --output-on-failure --no-tests=error || exit 1
done
