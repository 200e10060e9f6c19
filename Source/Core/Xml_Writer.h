#pragma once

#include <string>
#include <string_view>
#include <vector>

/// Writes an XML document a line an element, indented by TABs.
class Xml_Writer
{
public:
    explicit Xml_Writer(std::string& Text)
        : Target(Text)
    {}

    /// A line as it stands, such as a declaration.
    void Line(std::string_view Text);
    /// Attributes are written as given, a blank first: build them with Attribute.
    void Begin(std::string_view Name, std::string_view Attributes = {});
    void End();
    void Element(std::string_view Name, std::string_view Text, std::string_view Attributes = {});

    static std::string Attribute(std::string_view Name, std::string_view Value);

private:
    void Indent() { Target.append(Open.size(), '\t'); }

    std::string& Target;
    std::vector<std::string> Open;
};

/// & < > as entities, and in attributes the double quote too; characters that XML doesn't allow are dropped.
void Xml_Escape_Append(std::string& Target, std::string_view Text, bool In_Attribute = false);
