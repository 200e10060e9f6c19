#pragma once

#include <cstddef>
#include <cstdint>

/// Reads bits, the most significant first. Reading past the end sets the error flag, empties the reader and gives 0.
class BitStream
{
public:
    virtual ~BitStream() = default;

    /// Binding the pointer already read from changes nothing; bind a null pointer of size 0 to detach.
    virtual void Buffer_Bind(const uint8_t* Data, size_t Size);
    virtual uint32_t Bits_Read(size_t Count); ///< at most 32
    virtual void Bits_Discard(size_t Count);
    virtual uint32_t Bits_Left() const;
    virtual void Byte_Boundary_Align();
    virtual size_t Bytes_Consumed() const; ///< a partly read byte counts
    virtual size_t Byte_Bits_Left() const;
    virtual size_t Bytes_Consumed_Before_Last() const;

    uint32_t Bits_Look(size_t Count); ///< without consuming them
    bool Bit_Look() { return Bits_Look(1) != 0; }
    bool Error_Read() const { return Error; }

private:
    const uint8_t* Cursor = nullptr;
    size_t Bits_Unloaded = 0;
    size_t Bits_Total = 0;
    size_t Bits_Before_Last = 0;
    uint8_t Byte_Current = 0;
    size_t Byte_Bits = 0;
    bool Error = true;
};

/// Reads bits, the least significant first. Past the end it gives all ones and moves on, and it always claims
/// 32 bits left: who reads bounds the reads by Bytes_Consumed.
class BitStream_LE final : public BitStream
{
public:
    void Buffer_Bind(const uint8_t* Data, size_t Size) override;
    uint32_t Bits_Read(size_t Count) override;
    void Bits_Discard(size_t Count) override { Bits_Read(Count); }
    uint32_t Bits_Left() const override { return 32; }
    void Byte_Boundary_Align() override {}
    size_t Bytes_Consumed() const override; ///< whole bytes only
    size_t Byte_Bits_Left() const override { return Bit_Pos; }
    size_t Bytes_Consumed_Before_Last() const override { return Byte_Count_Before_Last; }

private:
    const uint8_t* Start = nullptr;
    size_t Size_Bytes = 0;
    size_t Byte_Count = 0;
    size_t Byte_Count_Before_Last = 0;
    size_t Bit_Pos = 0;
};
