#pragma once

#include "KeruloLib/Container/File_Ogg_SubElement.h"

#include <map>
#include <vector>

/// Ogg files (RFC 3533). A page holds pieces of the packets of one stream, which its serial number tells; it is an
/// element, and the serial number its code. Other containers carry the packets without pages.
class File_Ogg : public File__Analyze
{
public:
    /// How the packets come.
    enum class Framing : uint8_t
    {
        Pages,
        Sized, ///< each packet behind its size in 16 bits
        Laced, ///< the first packets in one block, behind their sizes as Xiph writes them, then one packet a buffer
    };
    explicit File_Ogg(Framing Packet_Framing = Framing::Pages);

protected:
    bool File_Header_Probe() override;
    bool Sync_Seek() override;
    bool Sync_Verify() override;
    void Span_Header_Read() override;
    void Span_Data_Read() override;
    void Streams_Populate() override;
    void Streams_Conclude() override;

private:
    struct Ogg_Page
    {
        uint64_t Granule; ///< time at its end
        size_t Packets;
    };
    static constexpr size_t Pages_First_Count = 2;
    struct Ogg_Stream_Record
    {
        std::unique_ptr<File_Ogg_SubElement> Parser;
        Stream_Kind Kind = Stream_Kind::None;
        size_t Pos = Stream_None;
        bool Searching_Payload = true;
        uint64_t Granule_Last = 0;
        std::vector<Ogg_Page> Pages_First; ///< with data
        size_t Packets_Read = 0;
        std::vector<uint8_t> Packet_Begun; ///< what earlier pages held of a packet
        bool Packet_Dropped = false;       ///< it is larger than what is kept, or its beginning is missing
    };
    struct Piece
    {
        size_t Size;
        bool Ends_Packet;
    };

    void Page_Header_Read();
    void Laced_Header_Read();
    void Piece_Read(Ogg_Stream_Record& Stream, Piece Part);
    void Packet_Feed(Ogg_Stream_Record& Stream, std::span<const uint8_t> Packet);
    void Search_End();
    static double Units_Until(const Ogg_Stream_Record& Stream, uint64_t Granule);
    static double Units_Begin(const Ogg_Stream_Record& Stream, double Rate);
    static uint64_t Duration_Of(const Ogg_Stream_Record& Stream, double Rate);
    void Stream_Populate(uint64_t Serial, Ogg_Stream_Record& Stream);

    static constexpr uint64_t Search_Size = 0x40000;

    const Framing Packets;
    std::map<uint64_t, Ogg_Stream_Record> Streams; ///< by serial number
    std::vector<Piece> Pieces;                     ///< of the current element
    bool Is_First_Page = false;
    bool Is_Last_Page = false;
    bool Is_Continued = false; ///< the first piece belongs to a packet that was begun
    size_t Streams_To_Do = 0;
    uint64_t Search_Until = Search_Size; ///< for what the streams are; the headers of each get as much
    bool Search_Ended = false;           ///< the streams are described; only their length is still to be found
};

struct File_Ogg_Sized : File_Ogg
{
    File_Ogg_Sized()
        : File_Ogg(Framing::Sized)
    {}
};
struct File_Ogg_Laced : File_Ogg
{
    File_Ogg_Laced()
        : File_Ogg(Framing::Laced)
    {}
};
