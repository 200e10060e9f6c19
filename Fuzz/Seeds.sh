#!/usr/bin/env bash
# Makes the first inputs of the fuzzer, and the words it may put into them: FOLDER [PROGRAM Fuzz_Seeds]
# Build/fuzz comes from the preset "fuzz", which needs the packages clang-19 and libclang-rt-19-dev.
#
#     Fuzz/Seeds.sh Seeds Build/fuzz/Fuzz/Fuzz_Seeds
#     VORLISK_SEEDS=Seeds Build/release/Test/KeruloLib/KeruloLib_Test
#     Build/fuzz/Fuzz/Fuzz -dict=Seeds.dict -jobs=8 -workers=8 -timeout=10 -malloc_limit_mb=256 Corpus Seeds
#
# With -fork it would try a twentieth as many inputs.
set -e
Folder=$1 Seeds_Program=$2
Source=$(cd "$(dirname "$0")/../Source" && pwd)
mkdir -p "$Folder"

Make()
{
    ffmpeg -nostdin -v error -y "${@:2}" "$Folder/$1"
}

Picture=(-f lavfi -i testsrc2=size=32x32:rate=25)
Sound=(-f lavfi -i sine=sample_rate=8000)
Tags=(-metadata title=Title -metadata artist=Artist -metadata date=2009 -metadata comment=Comment -metadata track=1/2)
Short=(-t 0.2)

for Name in mjpeg.avi mpeg4.avi; do
    Make "$Name" "${Picture[@]}" "${Sound[@]}" "${Tags[@]}" "${Short[@]}" -c:v "${Name%.*}" -c:a pcm_s16le
done
for Name in mpeg4.mp4 mjpeg.mov; do
    Make "$Name" "${Picture[@]}" "${Sound[@]}" "${Tags[@]}" "${Short[@]}" -c:v "${Name%.*}" -timecode 10:00:00:00
done
Make fragments.mp4 "${Picture[@]}" "${Sound[@]}" "${Short[@]}" -c:v mpeg4 -movflags frag_keyframe+empty_moov
Make front.mov "${Picture[@]}" "${Sound[@]}" "${Short[@]}" -c:v mpeg4 -c:a pcm_s16be -movflags faststart
Make sound.3gp "${Sound[@]}" "${Short[@]}" "${Tags[@]}" -c:a aac
Make sound.m4a "${Sound[@]}" "${Short[@]}" "${Tags[@]}"
Make sound.wav "${Sound[@]}" "${Short[@]}" "${Tags[@]}" -write_bext 1
Make rf64.wav "${Sound[@]}" "${Short[@]}" -rf64 always
Make sound.w64 "${Sound[@]}" "${Short[@]}"
Make sound.aiff "${Sound[@]}" "${Short[@]}" "${Tags[@]}" -write_id3v2 1
Make video.mkv "${Picture[@]}" "${Sound[@]}" "${Short[@]}" "${Tags[@]}"
Make video.mxf "${Picture[@]}" "${Short[@]}"
Make video.asf "${Picture[@]}" "${Sound[@]}" "${Short[@]}" "${Tags[@]}"
Make picture.png "${Picture[@]}" -frames:v 1
[[ -z $Seeds_Program ]] || "$Seeds_Program" "$Folder"

# The codes of the elements.
grep -rhoE "['\"][A-Za-z0-9_][ -~]{3}['\"]" "$Source/KeruloLib" --include='*.cpp' | tr "'" '"' | grep -v '[\\%]' | sort -u >"$Folder.dict"
