#pragma once

#include "KeruloLib/Framework/Nested_Analysis.h"

/// The analysis as a description of MPEG-7 (ISO/IEC 15938), schema of 2004.
Text_String Mpeg7_Document_Build(Nested_Analysis& Analysis);
