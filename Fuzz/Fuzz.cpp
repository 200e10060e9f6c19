#include "KeruloLib/Driver/Parser_Registry.h"
#include "KeruloLib/Framework/File__Analyze.h"
#include "Support/File_Reports.h"
#include "TobalLib/Platform/Platform.h"

#include <algorithm>
#include <cstdlib>
#include <span>
#include <vector>

#include <sys/mman.h>
#include <unistd.h>

// The input is a whole file of any format, opened with every setting that changes the way of the parsers.

namespace
{
/// A file that exists only in memory.
class Memory_File
{
public:
    Memory_File()
        : Handle(memfd_create("Fuzz", 0))
    {}
    void Content_Set(const uint8_t* Data, size_t Size) const
    {
        if (ftruncate(Handle, 0) != 0 || pwrite(Handle, Data, Size, 0) != static_cast<ssize_t>(Size))
            std::abort();
    }
    Text_String Name() const { return u"/proc/self/fd/" + Text_String::Number_Make(Handle); }

private:
    int Handle;
};

/// Feeds a parser as the driver does a file much larger than its block. Each piece is a block of its own, so that
/// reading past it, or after it is gone, is found.
void Pieces_Feed(File__Analyze& Parser, std::span<const uint8_t> Input)
{
    constexpr size_t Piece_Size = 2000;

    static Analysis_Settings Settings;
    Settings.Setting_Apply(u"File_DvDif_Analysis", u"1");
    Parser.Stream_Tables_Attach(&Settings);
    Parser.Input_Open(Input.size());
    size_t Position = 0;
    while (Position < Input.size() && !Parser.Is_Finished())
    {
        const auto Piece = Input.subspan(Position, std::min(Piece_Size, Input.size() - Position));
        const std::vector<uint8_t> Block(Piece.begin(), Piece.end());
        Parser.Input_Feed(Block.data(), Block.size());
        Position += Block.size();
        if (Parser.Jump_Target == File__Base::Unknown)
            continue;
        Position = Parser.Buffer_Origin = std::min<uint64_t>(Parser.Jump_Target, Input.size());
        Parser.Jump_Target = File__Base::Unknown;
    }
    Parser.Input_Close();
}
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* Data, size_t Size)
{
    static const Memory_File File;
    File.Content_Set(Data, Size);
    File_Reports_Window(File.Name());
    File_Report_Library(File.Name());
    Library_Settings::Get().Setting_Apply(u"ParseSpeed", u"1");
    for (const auto& Row : Parser_Rows())
        Pieces_Feed(*Row.Make(), {Data, Size});
    return 0;
}
