/*
 * Appends XML to a string that the caller owns. Begin puts a name on a stack and End takes it off,
 * and the height of that stack sets the TABs of a line. Texts and attribute values are escaped on
 * the way; names and ready-made attributes go in as given.
 */
#include "TobalLib/Xml_Writer.h"

void Xml_Escape_Append(std::string& Target, std::string_view Text, bool In_Attribute)
{
    constexpr std::string_view Non_Characters = "\xEF\xBF\xBE\xEF\xBF\xBF"; // U+FFFE and U+FFFF
    for (size_t Pos = 0; Pos < Text.size(); Pos++)
    {
        const char Char = Text[Pos];
        // A match skips three bytes, two here and one by the loop. Near the end substr gives fewer
        // bytes, which match neither character.
        if (Char == '\xEF' &&
            (Text.substr(Pos, 3) == Non_Characters.substr(0, 3) || Text.substr(Pos, 3) == Non_Characters.substr(3)))
            Pos += 2;
        else if (Char == '&')
            Target += "&amp;";
        else if (Char == '<')
            Target += "&lt;";
        else if (Char == '>')
            Target += "&gt;";
        else if (Char == '"' && In_Attribute)
            Target += "&quot;";
        else if (static_cast<unsigned char>(Char) >= ' ' || Char == '\t' || Char == '\n' || Char == '\r')
            Target += Char;
    }
}

std::string Xml_Writer::Attribute(std::string_view Name, std::string_view Value)
{
    std::string Text = " ";
    Text.append(Name).append("=\"");
    Xml_Escape_Append(Text, Value, true);
    return Text += '"';
}

void Xml_Writer::Line(std::string_view Text)
{
    Indent();
    Target.append(Text).append("\n");
}

void Xml_Writer::Begin(std::string_view Name, std::string_view Attributes)
{
    Indent();
    Target.append("<").append(Name).append(Attributes).append(">\n");
    Open.emplace_back(Name);
}

void Xml_Writer::End()
{
    // Needs an element that is still open. The name comes off the stack before Indent, so that the
    // closing tag stands as deep as the opening one.
    const std::string Name = std::move(Open.back());
    Open.pop_back();
    Indent();
    Target.append("</").append(Name).append(">\n");
}

void Xml_Writer::Element(std::string_view Name, std::string_view Text, std::string_view Attributes)
{
    Indent();
    Target.append("<").append(Name).append(Attributes).append(">");
    Xml_Escape_Append(Target, Text, Quotes_Escaped);
    Target.append("</").append(Name).append(">\n");
}
