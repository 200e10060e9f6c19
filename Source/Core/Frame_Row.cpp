/*
 * Turns one analysed frame into the text cells of a report row. Fill clears the cells and writes
 * them from the event, with blanks or X where a value is missing, and splits the comment into the
 * error columns. The text report then joins the cells with tabs through Text_Append, while the XML
 * report reads them one by one through Cell, which drops the padding. Both tell of the latest
 * Fill.
 */
#include "Core/Frame_Row.h"

#include <charconv>
#include <cstring>

namespace
{
char Digit(uint32_t Value)
{
    // Right for 0 to 9 only, so Two_Digits_Append needs a value below 100.
    return static_cast<char>('0' + Value);
}

void Two_Digits_Append(std::string& Target, uint32_t Value)
{
    Target += Digit(Value / 10);
    Target += Digit(Value % 10);
}

void Clock_Append(std::string& Target, uint32_t Seconds)
{
    Two_Digits_Append(Target, Seconds / 3600);
    Target += ':';
    Two_Digits_Append(Target, Seconds % 3600 / 60);
    Target += ':';
    Two_Digits_Append(Target, Seconds % 60);
}

void Milliseconds_Append(std::string& Target, uint32_t Milliseconds)
{
    Target += '.';
    Target += Digit(Milliseconds / 100);
    Two_Digits_Append(Target, Milliseconds % 100);
}

void Duration_Append(std::string& Target, uint64_t Milliseconds)
{
    const uint64_t Hours = Milliseconds / 3600000;
    if (Hours < 100)
        Clock_Append(Target, static_cast<uint32_t>(Milliseconds / 1000));
    else
    {
        char Text[20];
        Target.append(Text, std::to_chars(Text, Text + sizeof(Text), Hours).ptr);
        std::string Rest;
        Clock_Append(Rest, static_cast<uint32_t>(Milliseconds / 1000 % 3600));
        // The rest is below an hour and so begins with 00, which is dropped as the hours are
        // already there: 360061000 ms give 100, then 00:01:01 cut to :01:01, and in the end
        // 100:01:01.000.
        Target.append(Rest, 2);
    }
    Milliseconds_Append(Target, static_cast<uint32_t>(Milliseconds % 1000));
}

std::string_view Trimmed(std::string_view Text)
{
    const size_t First = Text.find_first_not_of(' ');
    if (First == std::string_view::npos)
        return {};
    return Text.substr(First, Text.find_last_not_of(' ') + 1 - First);
}
}

void Frame_Row::Fill(const Event_DvDif_Frame& Event, size_t Frame, double Frame_Rate, double Tape_Rate)
{
    // The helpers append, and a frame without a comment leaves the error columns alone, so without
    // this the previous frame's text would stay.
    for (std::string& Text : Cells)
        Text.clear();

    Frame_Number = static_cast<int64_t>(Frame);
    char Number[20];
    const char* Number_End = std::to_chars(Number, Number + sizeof(Number), Frame).ptr;
    const size_t Length = static_cast<size_t>(Number_End - Number);
    Cells[Column_Frame].append(Length < 8 ? 8 - Length : 0, ' ').append(Number, Length);
    // The quotient is cut to whole milliseconds: frame 30 at 29.97 gives 1001, shown as
    // 00:00:01.001.
    Duration_Append(
        Cells[Column_Absolute_Time], static_cast<uint64_t>(static_cast<double>(Frame * uint64_t{1000}) / Frame_Rate));

    Timecode_Fill(Event);
    Rec_Date_Time_Fill(Event, Tape_Rate);
    // The value is an index into the digits and must be below 16.
    Cells[Column_Arb] = Event.Arb.Present ? "0123456789ABCDEF"[Event.Arb.Value] : 'X';
    Cells[Column_Arb_Flag] = Event.Arb.Repeated ? 'R' : Event.Arb.Not_Consecutive ? 'N' : ' ';
    Cells[Column_Start] = Event.RecDateTime.Start ? 'S' : ' ';
    Cells[Column_End] = Event.RecDateTime.End ? 'E' : ' ';

    Has_Comment = Event.Comment != nullptr;
    if (Has_Comment)
        Comment_Fill(Event.Comment);
}

void Frame_Row::Timecode_Fill(const Event_DvDif_Frame& Event)
{
    const auto& Timecode = Event.Timecode;
    std::string& Text = Cells[Column_Timecode];
    if (Timecode.Seconds == Event_DvDif_Frame::Seconds_None)
        Text = "XX:XX:XX:XX";
    else
    {
        Clock_Append(Text, Timecode.Seconds);
        Text += Timecode.Drop_Frame ? ';' : ':';
        Two_Digits_Append(Text, Timecode.Frames);
    }
    Cells[Column_Timecode_Flag] = Timecode.Repeated ? 'R' : Timecode.Not_Consecutive ? 'N' : ' ';
}

void Frame_Row::Rec_Date_Time_Fill(const Event_DvDif_Frame& Event, double Tape_Rate)
{
    const auto& Rec = Event.RecDateTime;
    std::string& Text = Cells[Column_Rec_Date_Time];
    if (Rec.Year == Event_DvDif_Frame::Year_None)
        Text = "XXXX-XX-XX";
    else
    {
        // Two-digit years turn over at 75: 74 is 2074, 75 is 1975.
        Text = Rec.Year < 75 ? "20" : "19";
        Two_Digits_Append(Text, Rec.Year);
        Text += '-';
        Two_Digits_Append(Text, Event.RecFramesDate.Month);
        Text += '-';
        Two_Digits_Append(Text, Event.RecFramesDate.Day);
    }
    Text += ' ';
    if (Rec.Seconds == Event_DvDif_Frame::Rec_Seconds_None)
        Text += "XX:XX:XX.XXX";
    else
    {
        Clock_Append(Text, Rec.Seconds);
        // Four blanks are as wide as the milliseconds with their point, which keeps the text
        // columns aligned.
        if (Event.RecFramesDate.Frames == Event_DvDif_Frame::Rec_Frames_None)
            Text += "    ";
        else
        {
            // Of 50 or 60 pictures a second two share a number.
            const double Rate = Tape_Rate > 30 ? Tape_Rate / 2 : Tape_Rate;
            // Rounded to the nearest: number 12 on a tape of 50 a second is divided by 25 and
            // gives .480.
            Milliseconds_Append(Text, static_cast<uint32_t>(Event.RecFramesDate.Frames * 1000 / Rate + 0.5));
        }
    }
    Cells[Column_Rec_Flag] = Rec.Not_Consecutive ? 'N' : ' ';
}

void Frame_Row::Comment_Fill(const char* Comment)
{
    const std::string Text = Text_String().Local_Assign(Comment).Utf8_Encode();
    size_t Begin = 0;
    for (size_t Item = 0; Item < DvDif_Error_Columns; Item++)
    {
        // Each tab ends a column, so two in a row leave an empty one. Once the text is used up,
        // Begin stays at its end and the remaining columns come out blank; a position past the end
        // would make assign throw.
        const size_t End = std::min(Text.find('\t', Begin), Text.size());
        Cells[Column_Comment_First + Item].assign(Text, Begin, End - Begin);
        Cells[Column_Error_First + Item] = End > Begin ? DvDif_Error_Digit(Item) : ' ';
        Begin = std::min(End + 1, Text.size());
    }
}

void Frame_Row::Text_Append(std::string& Target) const
{
    const size_t Columns = Has_Comment ? static_cast<size_t>(Column_Count) : static_cast<size_t>(Column_Error_First);
    for (size_t Column = 0; Column < Columns; Column++)
    {
        Target += Cells[Column];
        Target += '\t';
    }
    // The frame number is never blank, so this stays within the row.
    Target.resize(Target.find_last_not_of("\t ") + 1);
}

std::string_view Frame_Row::Cell(size_t Column) const
{
    // A view into the cell, to be used before the next Fill changes it.
    return Trimmed(Cells[Column]);
}
