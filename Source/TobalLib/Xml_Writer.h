#pragma once

#include <string>
#include <string_view>
#include <vector>

/// Writes an XML document a line an element, indented by TABs.
class Xml_Writer
{
public:
    /// The first line is indented by Depth TABs. Some consumers want the double quotes of texts as entities too.
    explicit Xml_Writer(std::string& Text, size_t Depth = 0, bool Quotes = false)
        : Target(Text)
        , First_Depth(Depth)
        , Quotes_Escaped(Quotes)
    {}

    /// A line as it stands, such as a declaration.
    void Line(std::string_view Text);
    /// Attributes are written as given, a blank first: build them with Attribute.
    void Begin(std::string_view Name, std::string_view Attributes = {});
    void End();
    void Element(std::string_view Name, std::string_view Text, std::string_view Attributes = {});

    size_t Size() const { return Target.size(); } ///< of the text so far

    static std::string Attribute(std::string_view Name, std::string_view Value);

private:
    void Indent() { Target.append(First_Depth + Open.size(), '\t'); }

    std::string& Target;
    size_t First_Depth;
    bool Quotes_Escaped;
    std::vector<std::string> Open;
};

/// & < > as entities, and in attributes the double quote too; characters that XML doesn't allow are dropped.
void Xml_Escape_Append(std::string& Target, std::string_view Text, bool In_Attribute = false);
