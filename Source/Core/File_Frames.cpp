#include "Core/File_Frames.h"

#include <algorithm>

void File_Frames::Add(Event_DvDif_Frame Event)
{
    if (Event.Comment)
        Event.Comment = Comment_Keep(Event.Comment);
    Frames.push_back(Event);
}

const char* File_Frames::Comment_Keep(std::string_view Comment)
{
    static constexpr size_t Block_Size = 4096; // many files have few comments
    // Without the empty columns at its end. The same fault often goes on for many frames.
    Comment = Comment.substr(0, Comment.find_last_not_of('\t') + 1);
    if (Comment == Comment_Last)
        return Comment_Last.data();
    const size_t Size = Comment.size() + 1;
    if (Comments.empty() || Comments.back().capacity() - Comments.back().size() < Size)
        Comments.emplace_back().reserve(std::max(Block_Size, Size));
    std::string& Block = Comments.back();
    const size_t Offset = Block.size();
    Block.append(Comment).push_back('\0');
    Comment_Last = {Block.data() + Offset, Comment.size()};
    return Comment_Last.data();
}
