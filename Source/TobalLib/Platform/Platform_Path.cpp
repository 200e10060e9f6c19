/*
 * Translates names between Text_String and native bytes, and looks up, lists and identifies paths.
 * Native_Name undoes Name_Make, by way of escape units for bytes that are not UTF-8. Lookups first
 * pass through Existing_Native_Name, which corrects the case of path components against the
 * directories on disk. Listings come from the same directory walk as that search.
 */
#include "TobalLib/Platform/Platform.h"

#include <algorithm>
#include <cerrno>
#include <filesystem>
#include <memory>

#include <dirent.h>
#include <sys/stat.h>

namespace Platform
{
namespace
{
using std::filesystem::file_type;

// Plus the byte, 0x80 to 0xFF.
constexpr char16_t Byte_Escape = 0xDC00;
constexpr char16_t Byte_Escape_Apart = 0xDD00;

template<class T>
T Ascii_Upper(T Char)
{
    return Char >= 'a' && Char <= 'z' ? static_cast<T>(Char - 'a' + 'A') : Char;
}

bool Equal_Without_Case(std::string_view First, std::string_view Second)
{
    // Bytes past ASCII must be equal: "A.txt" finds "a.TXT", but "É" doesn't find "é".
    return std::ranges::equal(First, Second, {}, Ascii_Upper<char>, Ascii_Upper<char>);
}

file_type Native_Type(const std::string& Native)
{
    std::error_code Error;
    return std::filesystem::status(Native, Error).type();
}

/// A link that leads nowhere is there too: no other name may stand in for it.
bool Is_There(const std::string& Native)
{
    std::error_code Error;
    return std::filesystem::exists(std::filesystem::symlink_status(Native, Error));
}

Path_Kind Entry_Kind(unsigned char Type)
{
    switch (Type)
    {
    case DT_REG:
        return Path_Kind::File;
    case DT_DIR:
        return Path_Kind::Directory;
    case DT_LNK:
    case DT_UNKNOWN:
        return Path_Kind::Untold;
    default:
        return Path_Kind::Other;
    }
}

/// Calls Use(name, kind) for each entry but "." and ".."; the answer is 0 or why there may be more.
template<class Function>
int Native_Entries_Use(const std::string& Directory, Function Use)
{
    const auto Close = [](DIR* Handle) { closedir(Handle); };
    const std::unique_ptr<DIR, decltype(Close)> Handle(opendir(Directory.c_str()));
    if (!Handle)
        return errno;
    for (;;)
    {
        // readdir answers null both at the end and on an error, and leaves errno alone at the end,
        // so errno has to be 0 before the call.
        errno = 0;
        const dirent* const Entry = readdir(Handle.get());
        if (!Entry)
            return errno;
        const std::string_view Name = Entry->d_name;
        if (Name != "." && Name != "..")
            Use(Name, Entry_Kind(Entry->d_type));
    }
}

size_t Utf8_Sequence_Length(char Lead)
{
    const auto Byte = static_cast<uint8_t>(Lead);
    return Byte < 0x80 ? 1 : Byte < 0xE0 ? 2 : Byte < 0xF0 ? 3 : 4;
}

Text_String Name_Make(std::string_view Native, char16_t Escape)
{
    Text_String Name;
    while (!Native.empty())
    {
        const auto Sequence = Native.substr(0, Utf8_Sequence_Length(Native.front()));
        const auto Char = Text_String::Utf8_Make(Sequence);
        // An empty result means bytes that are not UTF-8, so one byte is escaped and the next is
        // tried afresh. In "caf\xE9" the last byte announces 3 bytes but stands alone, and becomes
        // U+DCE9. A byte order mark decodes to nothing as well and is kept as three escapes.
        if (Char.empty())
            Name += static_cast<char16_t>(Escape + static_cast<uint8_t>(Native.front()));
        else
            Name += Char;
        Native.remove_prefix(Char.empty() ? 1 : Sequence.size());
    }
    return Name;
}

bool Pattern_Matches(std::u16string_view Pattern, std::u16string_view Name)
{
    if (Pattern == u"*.*")
        return true;

    size_t Pattern_Position = 0, Name_Position = 0;
    size_t Star = Text_None, Star_Name_Position = 0; // the last "*" and the end of the run it takes
    while (Name_Position < Name.size())
    {
        const char16_t Wanted = Pattern_Position < Pattern.size() ? Pattern[Pattern_Position] : u'\0';
        if (Wanted == u'*')
        {
            Star = Pattern_Position++;
            Star_Name_Position = Name_Position;
        }
        else if (Wanted == u'?' || (Wanted && Ascii_Upper(Wanted) == Ascii_Upper(Name[Name_Position])))
        {
            ++Pattern_Position;
            ++Name_Position;
        }
        else if (Star != Text_None)
        {
            // On a mismatch the last "*" takes one unit more and matching resumes behind it. For
            // "*ab" and "aab" the "a" fits, "b" fails at position 1, and the retry from there
            // matches "ab".
            Pattern_Position = Star + 1;
            Name_Position = ++Star_Name_Position;
        }
        else
            return false;
    }
    // The name is used up: what is left of the pattern may be stars, which can stand for nothing.
    return Pattern.find_first_not_of(u'*', Pattern_Position) == Pattern.npos;
}

bool Sorts_Before(const Text_String& First, const Text_String& Second)
{
    const auto Order = std::lexicographical_compare_three_way(First.begin(), First.end(), Second.begin(), Second.end(),
        [](char16_t A, char16_t B) { return Ascii_Upper(A) <=> Ascii_Upper(B); });
    return Order != 0 ? Order < 0 : First < Second;
}
}

std::string Native_Name(const Text_String& Name)
{
    const std::u16string_view Units = Name.c_str();
    const auto Unit_Is = [&](size_t Position, char16_t First, char16_t Last) {
        return Position < Units.size() && Units[Position] >= First && Units[Position] <= Last;
    };

    std::string Native;
    size_t Done = 0;
    for (size_t Position = 0; Position < Units.size(); ++Position)
    {
        // The low half of a pair can lie in the escape range, as in U+10080, which is D800 DC80;
        // skipping the pair keeps it from being taken for a byte.
        if (Unit_Is(Position, 0xD800, 0xDBFF) && Unit_Is(Position + 1, 0xDC00, 0xDFFF))
            ++Position;
        else if (Unit_Is(Position, Byte_Escape + 0x80, Byte_Escape + 0xFF) ||
                 Unit_Is(Position, Byte_Escape_Apart + 0x80, Byte_Escape_Apart + 0xFF))
        {
            // The text since the last raw byte is encoded as a whole; the escape itself can't go
            // through Utf8_Encode, which would write a letter or "%81" for it. The cast in the
            // next line keeps the low 8 bits: U+DCE9 and U+DDE9 both give 0xE9.
            Native += Text_String(Units.substr(Done, Position - Done)).Utf8_Encode();
            Native += static_cast<char>(Units[Position]);
            Done = Position + 1;
        }
    }
    return Native += Text_String(Units.substr(Done)).Utf8_Encode();
}

Text_String Name_From_Native(std::string_view Native)
{
    return Name_Make(Native, Byte_Escape);
}

Text_String Name_Told_Apart(const Text_String& Name)
{
    // Encoding and decoding again gives the name as reports show it. For an ordinary name the two
    // are equal and the disk is not asked; U+DCE4 is shown as "ä", which matters when a file of
    // that name exists.
    const auto Shown = Text_String::Utf8_Make(Name.Utf8_Encode());
    const bool Is_Other = Shown != Name && Is_There(Native_Name(Shown));
    return Is_Other ? Name_Make(Native_Name(Name), Byte_Escape_Apart) : Name;
}

std::string Existing_Native_Name(const Text_String& Name)
{
    const std::string Native = Native_Name(Name);
    if (Native.empty() || Is_There(Native))
        return Native;

    std::string Found = Native;
    // Goes through the components from the left, with those before already corrected. A leading
    // "/" yields an empty component, which is passed over.
    for (size_t Begin = 0; Begin < Found.size();)
    {
        const size_t End = std::min(Found.find('/', Begin), Found.size());
        if (End > Begin && !Is_There(Found.substr(0, End)))
        {
            std::vector<std::string> Entries;
            Native_Entries_Use(Begin ? Found.substr(0, Begin) : ".",
                [&Entries](std::string_view Entry, Path_Kind) { Entries.emplace_back(Entry); });
            // Sorted, so that the choice among several candidates doesn't depend on the order of
            // the directory: "README" comes before "Readme".
            std::ranges::sort(Entries);
            const std::string Component = Found.substr(Begin, End - Begin);
            const auto Entry = std::ranges::find_if(
                Entries, [&](const std::string& Candidate) { return Equal_Without_Case(Candidate, Component); });
            if (Entry == Entries.end())
                return Native;
            // The lengths are equal, since case alone differs, so End stays valid.
            Found.replace(Begin, Entry->size(), *Entry);
        }
        Begin = End + 1;
    }
    return Found;
}

Path_Kind Path_Kind_Read(const Text_String& Name)
{
    switch (Native_Type(Existing_Native_Name(Name)))
    {
    case file_type::none:
    case file_type::not_found:
        return Path_Kind::Missing;
    case file_type::regular:
        return Path_Kind::File;
    case file_type::directory:
        return Path_Kind::Directory;
    default:
        return Path_Kind::Other;
    }
}

Text_String Full_Path(const Text_String& Name)
{
    std::error_code Error;
    auto Path = std::filesystem::absolute(Native_Name(Name), Error).lexically_normal().native();
    if (Error)
        return {};
    // The normal form of "a/b/" keeps its last separator; without it both spellings give the same
    // path. The root stays "/".
    if (Path.size() > 1 && Path.back() == '/')
        Path.pop_back();
    return Name_From_Native(Path);
}

Directory_Listing Directory_Entries(const Text_String& Directory, const Text_String& Pattern)
{
    Directory_Listing Listing;
    const int Error = Native_Entries_Use(Existing_Native_Name(Directory), [&](std::string_view Native, Path_Kind Kind) {
        auto Name = Name_From_Native(Native);
        if (Pattern_Matches(Pattern, Name))
            Listing.Entries.push_back({std::move(Name), Kind});
    });
    // A missing directory, or a path that is no directory, gives an empty listing and not a
    // failure.
    Listing.Failed = Error && Error != ENOENT && Error != ENOTDIR;
    std::ranges::sort(Listing.Entries, Sorts_Before, &Directory_Entry::Name);
    return Listing;
}

bool Path_Is_Link(const Text_String& Name)
{
    std::error_code Error;
    return std::filesystem::is_symlink(Existing_Native_Name(Name), Error);
}

UInt128 Directory_Identity(const Text_String& Name)
{
    struct stat Status;
    if (stat(Existing_Native_Name(Name).c_str(), &Status) != 0)
        return {};
    return {Status.st_dev, Status.st_ino};
}
}
