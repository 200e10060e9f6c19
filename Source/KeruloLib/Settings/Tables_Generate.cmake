# Makes Field_Constants.h and Tables.cpp in Output_Folder from the text files Tables in Tables_Folder.
# Tables are handled as whole texts: their cells end with ";", which would cut a CMake list.
cmake_minimum_required(VERSION 3.25)

# Leaves a file that wouldn't change untouched, so that nothing is compiled again.
function(Output_Write Name Text)
    file(WRITE "${Output_Folder}/${Name}.new" "${Text}")
    file(COPY_FILE "${Output_Folder}/${Name}.new" "${Output_Folder}/${Name}" ONLY_IF_DIFFERENT)
    file(REMOVE "${Output_Folder}/${Name}.new")
endfunction()

function(Constants_Append Kind Rows)
    string(REGEX REPLACE ";[^\n]*" "" Names "${Rows}")
    string(REGEX REPLACE "[^A-Za-z0-9\n]" "_" Names "${Names}")
    string(REGEX REPLACE "([^\n]+)\n" "    ${Kind}_\\1,\n" Enumerators "${Names}")
    string(REGEX REPLACE "[^\n]" "" Line_Ends "${Names}")
    string(LENGTH "${Line_Ends}" Count)
    string(APPEND Constants "\nenum class ${Kind}_Field : uint16_t\n{\n${Enumerators}};\n"
        "using enum ${Kind}_Field;\n"
        "inline constexpr size_t ${Kind}_Field_Count = ${Count};\n")
    set(Constants "${Constants}" PARENT_SCOPE)
endfunction()

function(Literal_Append Name Rows)
    string(REPLACE "\\" "\\\\" Rows "${Rows}")
    string(REPLACE "\"" "\\\"" Rows "${Rows}")
    string(REPLACE "\\\\r\n" "\\r\n" Rows "${Rows}") # "\r" at the end of a line is a carriage return
    string(REGEX REPLACE "([^\n]*)\n" "\n    \"\\1\\\\n\"" Literal "${Rows}")
    string(APPEND Literals "\nconst std::string_view Tables::${Name} =${Literal}sv;\n")
    set(Literals "${Literals}" PARENT_SCOPE)
endfunction()

set(Constants "#pragma once\n\n#include <cstddef>\n#include <cstdint>\n")
set(Literals "#include \"KeruloLib/Settings/Tables.h\"\n\nusing namespace std::string_view_literals;\n")
foreach(Table IN LISTS Tables)
    file(READ "${Tables_Folder}/${Table}.txt" Rows)
    Literal_Append(${Table} "${Rows}")
    if(Table MATCHES "^Fields_(.+)$")
        Constants_Append(${CMAKE_MATCH_1} "${Rows}")
    elseif(Table STREQUAL "Iso639_Long_To_Short")
        string(REGEX REPLACE "([^;\n]*);([^;\n]*)\n" "\\2;\\1\n" Rows "${Rows}")
        Literal_Append(Iso639_Short_To_Long "${Rows}")
    endif()
endforeach()
Output_Write(Field_Constants.h "${Constants}")
Output_Write(Tables.cpp "${Literals}")
