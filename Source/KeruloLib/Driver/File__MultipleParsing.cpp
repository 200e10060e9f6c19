/*
 * Tries many parsers in a single pass through the input. Each buffer goes to the candidates in the
 * registry's order: those that finish without accepting drop out, and the first to accept stays
 * alone until Winner_Take hands it over. When none is left, or the input ends undecided,
 * File_Unknown takes their place.
 */
#include "KeruloLib/Driver/File__MultipleParsing.h"

#include "KeruloLib/Driver/Parser_Registry.h"
#include "KeruloLib/Misc/File_Unknown.h"

#include <algorithm>

File__MultipleParsing::File__MultipleParsing()
{
    const auto Rows = Parser_Rows_Tried();
    // The last row is left out, so the registry must have at least one.
    for (const auto& Row : Rows.first(Rows.size() - 1))
        Candidates.push_back(Row.Make());
}

File__MultipleParsing::~File__MultipleParsing() = default;

std::unique_ptr<File__Analyze> File__MultipleParsing::Winner_Take()
{
    if (Candidates.size() != 1 || !Candidates.front()->Is_Accepted())
        return nullptr;
    auto Winner = std::move(Candidates.front());
    Candidates.clear();
    return Winner;
}

void File__MultipleParsing::Candidates_Drop()
{
    Candidates.clear();
    Candidates.push_back(std::make_unique<File_Unknown>());
    // Input_Opened won't come again for this late candidate, so it's opened here.
    Candidate_Open(*Candidates.front());
}

void File__MultipleParsing::Candidate_Open(File__Analyze& Candidate)
{
    Candidate.Stream_Tables_Attach(Settings, Tables);
    Candidate.Input_Name = Input_Name;
    Candidate.Buffer_Origin = Buffer_Origin;
    Candidate.Input_Open(Input_Size);
}

void File__MultipleParsing::Input_Opened()
{
    for (auto& Candidate : Candidates)
        Candidate_Open(*Candidate);
}

void File__MultipleParsing::Input_Jumped()
{
    for (auto& Candidate : Candidates)
        Candidate->Input_Reset();
}

void File__MultipleParsing::Buffer_Parse()
{
    const uint8_t* const Data = Buffer_Data + Buffer_Cursor;
    const size_t Size = Span_Left();
    const uint64_t Position = Span_Position();
    Span_Offset += Size;
    for (size_t Pos = 0; Pos < Candidates.size();)
    {
        auto& Candidate = *Candidates[Pos];
        // A candidate's buffer begins with the bytes it kept: with 200 kept at position 1000, its
        // origin is 800.
        Candidate.Buffer_Origin = Position - std::min<uint64_t>(Position, Candidate.Bytes_Kept());
        Candidate.Input_Feed(Data, Size);
        // Asked before Is_Finished, so that a parser that accepts and finishes within one buffer
        // still wins.
        if (Candidate.Is_Accepted())
        {
            auto Winner = std::move(Candidates[Pos]);
            Candidates.clear();
            Candidates.push_back(std::move(Winner));
            return;
        }
        if (Candidate.Is_Finished())
            Candidates.erase(Candidates.begin() + static_cast<ptrdiff_t>(Pos));
        else
            Pos++;
    }
    if (Candidates.empty() || Buffer_Origin + Buffer_Length >= Input_Size)
        Candidates_Drop();
}
