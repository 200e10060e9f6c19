#pragma once

#include "KeruloLib/Framework/File__Analyze.h"

/// Finds the format of an input that comes in buffers and can't be read again for each trial: every parser of the
/// registry gets every buffer until the first one accepts. They share the streams of this one.
class File__MultipleParsing : public File__Analyze
{
public:
    File__MultipleParsing();
    ~File__MultipleParsing() override;

    /// The parser that has accepted, to take this one's place; null as long as there is none.
    std::unique_ptr<File__Analyze> Winner_Take();
    /// For an input that ends before that: nobody but File_Unknown is left.
    void Candidates_Drop();

protected:
    void Input_Opened() override;
    void Input_Jumped() override;
    void Buffer_Parse() override;

private:
    void Candidate_Open(File__Analyze& Candidate);

    std::vector<std::unique_ptr<File__Analyze>> Candidates;
};
