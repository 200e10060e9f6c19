#pragma once

#include "KeruloLib/Framework/File__Analyze.h"

#include <map>
#include <optional>

/// Digital television closed captions (CEA-708): each buffer is one pair of bytes, and the pairs make up packets of
/// service blocks.
///
/// The decoder follows the windows of every service, but all it tells is that there are captions: it is filled from the
/// first character in a window on.
class File_Eia708 : public File__Analyze
{
public:
    File_Eia708();

    // Set before each pair.
    bool Packet_Start = false; ///< the pair begins a packet
    float Display_Aspect = 0;  ///< of the pictures; 0 when unknown

    static constexpr size_t Screen_Rows = 15;
    using Screen = std::array<std::u16string, Screen_Rows>;
    /// What a service shows, or null for one that never came.
    const Screen* Screen_Read(uint8_t Service_Number) const;

protected:
    void Buffer_Parse() override;
    void Span_Header_Read() override;
    void Span_Data_Read() override;
    void Streams_Populate() override;

private:
    struct Window
    {
        bool Visible = false;
        size_t Anchor_Row = 0; ///< where its first cell lies on the screen
        size_t Anchor_Column = 0;
        size_t Pen_Row = 0; ///< may be outside
        size_t Pen_Column = 0;
        std::vector<std::u16string> Rows;
    };
    struct Service
    {
        Screen Shown;
        std::array<std::optional<Window>, 8> Windows;
        size_t Current = 8; ///< 8: none

        Window* Current_Window(); ///< or null
        void Cell_Show(const Window& Shown_Window, size_t Row, size_t Column, char16_t Char);
        void Cells_Show(const Window& Shown_Window);
        void Cells_Hide(const Window& Shown_Window);
        void Row_Blank(Window& Blanked, size_t Row);
        void Window_Clear(Window& Cleared);
        void Window_Delete(size_t Index);
        void Window_Toggle(Window& Toggled);
    };

    void Code_Read();
    void Control_Read(uint8_t Code);
    void Extended_Read();
    void Command_Read(uint8_t Code);
    void Windows_Change(uint8_t Code, uint8_t Selected);
    void Window_Define(size_t Index);
    void Pen_Move();
    void Carriage_Return(Window& Scrolled);
    void Char_Write(char16_t Char);

    std::map<uint8_t, Service> Services;
    Service* Spoken_To = nullptr; ///< the service of the current block
};
