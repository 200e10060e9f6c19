#pragma once

#include "KeruloLib/Framework/File__Analyze.h"

#include <algorithm>
#include <initializer_list>
#include <vector>

/// The code of an element: a number, or the characters of a four-character code ("IHDR").
struct Element_Code
{
    uint64_t Value;

    template<std::integral T>
    constexpr Element_Code(T Code)
        : Value(static_cast<uint64_t>(Code))
    {}
    constexpr Element_Code(const char (&Text)[5])
        : Value(0)
    {
        for (size_t Pos = 0; Pos < 4; Pos++)
            Value = Value << 8 | static_cast<uint8_t>(Text[Pos]);
    }
};

/// A row for every code that no other row of its list names.
inline constexpr Element_Code Element_Any = UINT64_MAX;

/// When a handler runs: on the whole element, or as soon as its header was read.
enum class Element_Wait : uint8_t
{
    Whole,
    Header,
};

/// The elements a parser knows: each with its handler, and with the elements it may hold. A parser keeps it as a
/// static table and calls Read from its Span_Data_Read:
///
///     const Element_Table<File_Png> File_Png::Chunks = {
///         {"IHDR", &File_Png::Ihdr_Read},
///         {"LIST", nullptr, {{"item", &File_Png::Item_Read}}},
///     };
///     void File_Png::Span_Data_Read() { Chunks.Read(*this); }
///
/// The handler is found by the codes of all open levels, so the same code may mean something else elsewhere. An
/// element with children is entered by itself after its handler, which runs as soon as the header was read and may
/// say Span_Skip to pass over them. Other handlers get their element whole, and an element larger than the parser's
/// Pending_Limit is skipped, unless the row says Element_Wait::Header. What no row names is skipped. Children that
/// several elements share stand in a std::vector<Row> of their own.
template<class Parser>
class Element_Table
{
public:
    using Handler = void (Parser::*)();

    struct Row
    {
        Row(Element_Code Row_Code, Handler Row_Read = nullptr, std::vector<Row> Row_Children = {})
            : Code(Row_Code.Value)
            , Read(Row_Read)
            , Children(std::move(Row_Children))
            , Wait(Children.empty() ? Element_Wait::Whole : Element_Wait::Header)
        {
            Rows_Sort(Children);
        }
        Row(Element_Code Row_Code, Handler Row_Read, Element_Wait Row_Wait)
            : Code(Row_Code.Value)
            , Read(Row_Read)
            , Wait(Row_Wait)
        {}

        uint64_t Code;
        Handler Read;
        std::vector<Row> Children;
        Element_Wait Wait;
    };

    Element_Table(std::initializer_list<Row> Table_Rows)
        : Rows(Table_Rows)
    {
        Rows_Sort(Rows);
    }

    /// Runs the handler of the element whose data is being read; false when no row names it.
    bool Read(Parser& Owner) const
    {
        const auto* const Found = Row_Find(Owner);
        if (!Found)
            return false;
        if (Found->Read)
        {
            if (Found->Wait == Element_Wait::Whole && !Owner.Span_Whole_Or_Wait())
                return true;
            (Owner.*Found->Read)();
        }
        if (!Found->Children.empty())
            Owner.Span_Children_Enter();
        return true;
    }

private:
    /// The row of the current element, or null.
    const Row* Row_Find(File__Analyze& Owner) const
    {
        const size_t Level = Owner.Span_Level_Read();
        if (!Level)
            return nullptr;
        const void* const Siblings = Level == 1 ? &Rows : Owner.Span_Stack[Level - 1].Table_Children;
        const uint64_t Code = Owner.Span_Code_At(Level);
        if (Owner.Table_Siblings != Siblings || Owner.Table_Code != Code) // many elements follow one of the same kind
        {
            Owner.Table_Siblings = Siblings;
            Owner.Table_Code = Code;
            Owner.Table_Row = Siblings ? Find(*static_cast<const std::vector<Row>*>(Siblings), Code) : nullptr;
        }
        const auto* const Found = static_cast<const Row*>(Owner.Table_Row);
        Owner.Span_Stack[Level].Table_Children = Found ? &Found->Children : nullptr;
        return Found;
    }

    static void Rows_Sort(std::vector<Row>& Unsorted) { std::ranges::stable_sort(Unsorted, {}, &Row::Code); }

    static const Row* Find(const std::vector<Row>& Sorted, uint64_t Code)
    {
        const auto Found = std::ranges::lower_bound(Sorted, Code, {}, &Row::Code);
        if (Found != Sorted.end() && Found->Code == Code)
            return &*Found;
        return !Sorted.empty() && Sorted.back().Code == Element_Any.Value ? &Sorted.back() : nullptr;
    }

    std::vector<Row> Rows;
};
