#include "KeruloLib/Settings/Library_Settings.h"

#include <gtest/gtest.h>

namespace
{
/// A test may change the settings of the library as it likes: the next one has the defaults.
class Settings_Restorer : public testing::EmptyTestEventListener
{
    void OnTestEnd(const testing::TestInfo&) override
    {
        auto& Library = Library_Settings::Get();
        Library.Setting_Apply(u"Inform", u"");
        Library.Setting_Apply(u"LineSeparator", u""); // else the defaults are taken as set
        Library.Defaults_Set();
    }
};
}

int main(int Argument_Count, char* Arguments[])
{
    testing::InitGoogleTest(&Argument_Count, Arguments);
    testing::UnitTest::GetInstance()->listeners().Append(new Settings_Restorer); // which owns it
    return RUN_ALL_TESTS();
}
