/*
 * Passes the calls of a host on to KeruloList_Internal, which does the work and the locking;
 * nothing is checked or kept here. The inner object lives as long as the handle, and its
 * destructor ends a running analysis before the handle is gone.
 */
#include "KeruloLib/Driver/KeruloList_Handle.h"

#include "KeruloLib/Driver/KeruloList_Internal.h"

KeruloList_Handle::KeruloList_Handle(size_t Reserve)
    : Driver(std::make_unique<KeruloList_Internal>(Reserve))
{}

// Defined here and not in the header, where KeruloList_Internal is only declared: the unique_ptr
// needs the complete type to delete it.
KeruloList_Handle::~KeruloList_Handle() = default;

size_t KeruloList_Handle::Names_Add(const Text_String& Name)
{
    return Driver->Names_Add(Name);
}

void KeruloList_Handle::Files_Release()
{
    Driver->Files_Release();
}

size_t KeruloList_Handle::Files_Count() const
{
    return Driver->Files_Count();
}

size_t KeruloList_Handle::Names_Count() const
{
    return Driver->Names_Count();
}

std::vector<Text_String> KeruloList_Handle::Names_Unopened() const
{
    return Driver->Names_Unopened();
}

size_t KeruloList_Handle::Audio_Count(size_t File) const
{
    return Driver->Audio_Count(File);
}

uint64_t KeruloList_Handle::Progress_Read() const
{
    return Driver->Progress_Read();
}

Text_String KeruloList_Handle::Setting_Apply(const Text_String& Key, const Text_String& Value)
{
    return Driver->Setting_Apply(Key, Value);
}

Text_String KeruloList_Handle::Field_By_Name(size_t File, Stream_Kind Kind, size_t Pos, const Text_String& Name) const
{
    return Driver->Field_By_Name(File, Kind, Pos, Name);
}

Text_String KeruloList_Handle::Report_Build() const
{
    return Driver->Report_Build();
}

Text_String KeruloList_Handle::Report_Build(size_t File) const
{
    return Driver->Report_Build(File);
}
