#pragma once

#include <algorithm>
#include <string>
#include <string_view>
#include <vector>

/// A text whose lines can be reached by number. A final line feed begins no further line.
class Lined_Text
{
public:
    Lined_Text() = default;
    explicit Lined_Text(std::string New_Text)
        : Text(std::move(New_Text))
    {
        if (!Text.empty() && Text.back() != '\n')
            Text += '\n';
        for (size_t End = Text.find('\n'); End != Text.npos; End = Text.find('\n', End + 1))
            Begins.push_back(End + 1);
    }
    Lined_Text(Lined_Text&&) = default;
    /// By swapping: a long string that is assigned a short one keeps its memory.
    Lined_Text& operator=(Lined_Text&& Other) noexcept
    {
        Text.swap(Other.Text);
        Begins.swap(Other.Begins);
        return *this;
    }

    const std::string& Whole() const { return Text; }
    size_t Count() const { return Begins.size() - 1; }
    size_t Line_At(size_t Position) const ///< of the text
    {
        return static_cast<size_t>(std::ranges::upper_bound(Begins, Position) - Begins.begin()) - 1;
    }
    std::string_view Line(size_t Number) const
    {
        const size_t Begin = Begins[Number];
        return std::string_view(Text).substr(Begin, Begins[Number + 1] - 1 - Begin);
    }

private:
    std::string Text;
    std::vector<size_t> Begins = {0}; ///< and the end of the text
};
