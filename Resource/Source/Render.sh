#!/usr/bin/env bash
# Draws the embedded pictures anew from the files beside this one; needs rsvg-convert.
set -e
cd "$(dirname "${BASH_SOURCE[0]}")"
for Source in logo_*.svg; do
    rsvg-convert "$Source" -o "../Image/Orvane/${Source%.svg}.png"
done
for Source in File_*.svg Help_*.svg; do
    rsvg-convert "$Source" -o "../Image/Menu/${Source%.svg}.png"
done
