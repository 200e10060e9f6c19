#pragma once

#include "KeruloLib/Framework/Nested_Analysis.h"

/// The analysis as the instantiation of a PBCore 1.2.1 description, the metadata dictionary of public broadcasters.
/// What else the schema asks for is filled with placeholders.
Text_String PBCore_Document_Build(Nested_Analysis& Analysis);
