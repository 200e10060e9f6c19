#!/usr/bin/env bash
# Times the analysis of a tape of 1.2 GB in the page cache, raw, in AVI, in QuickTime and in MXF, beside two programs
# that only read it: cat, and ffmpeg copying the frames to its null output. Each runs on one core, in turn. Then describes
# a folder of 1,000 files of many kinds, beside ffprobe called on each, and opens a tape of two hours in the window:
# [ROUNDS [FOLDER]]
source "$(dirname "${BASH_SOURCE[0]}")/../Tools/Setup.sh"
set -e

Rounds=${1:-7}
Folder=$(mktemp -d "${2:-${TMPDIR:-/tmp}}/Vorlisk_XXXXXX")
trap 'rm -r "$Folder"' EXIT
Packages_Install "${Packages_To_Build[@]}" libgtest-dev ffmpeg
Preset_Build release release Benchmark/all >&2

Ffmpeg=(ffmpeg -nostdin -v error -y)
"${Ffmpeg[@]}" -f lavfi -i testsrc2=size=720x576:rate=25 -f lavfi -i sine -t 10 -target pal-dv "$Folder/Short.dv"
"${Ffmpeg[@]}" -stream_loop 34 -i "$Folder/Short.dv" -c copy "$Folder/Tape.dv"
for Extension in avi mov mxf; do
    "${Ffmpeg[@]}" -r 25 -i "$Folder/Tape.dv" -c copy "$Folder/Tape.$Extension"
done

declare -A Times
Time()
{
    local TIMEFORMAT='%R %U %S'
    Times[$1]+=$({ time taskset -c "${Core:-0}" "${@:2}" >/dev/null; } 2>&1)$'\n'
}
for ((Round = 0; Round < Rounds; Round++)); do
    for Extension in dv avi mov mxf; do
        File=$Folder/Tape.$Extension
        Time "$Extension cat" cat "$File"
        Time "$Extension vorlisk" "$Root/Build/release/Benchmark/Analyse" "$File"
        Time "$Extension ffmpeg" "${Ffmpeg[@]}" -i "$File" -c copy -f null -
    done
done

# The median of the wall times, or of the times of the processor.
Median()
{
    awk -v Column="$2" '{ print Column == "wall" ? $1 : $2 + $3 }' <<<"${Times[$1]%$'\n'}" | sort -n |
        awk '{ Value[NR] = $1 } END { print Value[int((NR + 1) / 2)] }'
}
printf '%-6s %-5s %8s %8s %8s %14s %14s\n' file time cat vorlisk ffmpeg vorlisk/cat vorlisk/ffmpeg
for Extension in dv avi mov mxf; do
    for Kind in wall cpu; do
        awk -v File="$Extension" -v Kind="$Kind" '{
            printf "%-6s %-5s %8.3f %8.3f %8.3f %14.2f %14.2f\n", File, Kind, $1, $2, $3, $2 / $1, $2 / $3
        }' <<<"$(Median "$Extension cat" "$Kind") $(Median "$Extension vorlisk" "$Kind") $(Median "$Extension ffmpeg" "$Kind")"
    done
done

mkdir "$Folder/Mixed"
Make()
{
    "${Ffmpeg[@]}" -i "$Folder/Short.dv" -t 2 "${@:2}" "$Folder/Mixed/0.$1"
}
for Extension in aiff asf avi dv flac flv m2v m4a mkv mov mp3 mp4 mpg mxf ogg ts vob wav webm; do
    Make "$Extension" -ar 48000
done
for ((Copy = 1; Copy < 50; Copy++)); do
    for File in "$Folder"/Mixed/0.*; do
        cp "$File" "$Folder/Mixed/$Copy.${File##*.}"
    done
done
Time "mixed vorlisk" "$Root/Build/release/Benchmark/Analyse" "$Folder/Mixed"
Time "mixed ffprobe" find "$Folder/Mixed" -type f -exec ffprobe -v error -show_streams {} \;
echo "1,000 mixed files: $(Median "mixed vorlisk" wall) s, ffprobe $(Median "mixed ffprobe" wall) s"

"$Root/Build/release/Benchmark/Window_Benchmark" 2>/dev/null
