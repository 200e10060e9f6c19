#pragma once

#include <cstdint>
#include <deque>
#include <vector>

/// The user data of one ancillary data packet (SMPTE 291M), the low 8 bits of each word.
using Ancillary_Payload = std::vector<uint8_t>;

/// Packets of an ancillary data track on their way to the video they belong to: File_Riff appends them, and the
/// parser of the video takes one from the front for each picture.
using Ancillary_Payload_Queue = std::deque<Ancillary_Payload>;
