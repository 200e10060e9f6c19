#pragma once

#include "KeruloLib/Framework/File__Analyze.h"

/// Music modules: small programs of patterns and sampled instruments. Each parser reads the fixed part of the header.
class File__Tracker_Module : public File__Analyze
{
protected:
    void Buffer_Parse() override;

    /// True when the header was read whole, and only then anything is set.
    virtual bool Header_Read() = 0;

    void Module_Accept(std::u16string_view Format);
};

/// MOD, as written by the trackers of the Amiga.
class File_Module final : public File__Tracker_Module
{
protected:
    bool File_Header_Probe() override;
    bool Header_Read() override;
};

class File_ScreamTracker3 final : public File__Tracker_Module
{
protected:
    bool File_Header_Probe() override { return Signature_Probe({"\x1A"}, 28) && Signature_Probe({"SCRM"}, 44); }
    bool Header_Read() override;
};

class File_ImpulseTracker final : public File__Tracker_Module
{
protected:
    bool File_Header_Probe() override { return Signature_Probe({"IMPM"}); }
    bool Header_Read() override;
};

class File_ExtendedModule final : public File__Tracker_Module
{
protected:
    bool File_Header_Probe() override
    {
        return Signature_Probe({"Extended Module: "}) && Signature_Probe({"\x1A"}, 37);
    }
    bool Header_Read() override;
};
