#include "server/tervoxd/channels/TerminalModes.h"

#include <unistd.h>

#include <algorithm>
#include <iterator>

namespace {

struct ControlCharacter {
  uint8_t opcode;
  int index;
};
constexpr ControlCharacter kCharacters[] = {
    {1, VINTR},     {2, VQUIT},    {3, VERASE},  {4, VKILL},  {5, VEOF},
    {6, VEOL},      {7, VEOL2},    {8, VSTART},  {9, VSTOP},  {10, VSUSP},
    {12, VREPRINT}, {13, VWERASE}, {14, VLNEXT}, {16, VSWTC}, {18, VDISCARD},
};

struct Flag {
  uint8_t opcode;
  tcflag_t termios::*word;
  tcflag_t flag;
};
constexpr Flag kFlags[] = {
    {30, &termios::c_iflag, IGNPAR}, {31, &termios::c_iflag, PARMRK},
    {32, &termios::c_iflag, INPCK},  {33, &termios::c_iflag, ISTRIP},
    {34, &termios::c_iflag, INLCR},  {35, &termios::c_iflag, IGNCR},
    {36, &termios::c_iflag, ICRNL},  {37, &termios::c_iflag, IUCLC},
    {38, &termios::c_iflag, IXON},   {39, &termios::c_iflag, IXANY},
    {40, &termios::c_iflag, IXOFF},  {41, &termios::c_iflag, IMAXBEL},
    {42, &termios::c_iflag, IUTF8},  {50, &termios::c_lflag, ISIG},
    {51, &termios::c_lflag, ICANON}, {52, &termios::c_lflag, XCASE},
    {53, &termios::c_lflag, ECHO},   {54, &termios::c_lflag, ECHOE},
    {55, &termios::c_lflag, ECHOK},  {56, &termios::c_lflag, ECHONL},
    {57, &termios::c_lflag, NOFLSH}, {58, &termios::c_lflag, TOSTOP},
    {59, &termios::c_lflag, IEXTEN}, {60, &termios::c_lflag, ECHOCTL},
    {61, &termios::c_lflag, ECHOKE}, {62, &termios::c_lflag, PENDIN},
    {70, &termios::c_oflag, OPOST},  {71, &termios::c_oflag, OLCUC},
    {72, &termios::c_oflag, ONLCR},  {73, &termios::c_oflag, OCRNL},
    {74, &termios::c_oflag, ONOCR},  {75, &termios::c_oflag, ONLRET},
};

constexpr uint8_t kEnd = 0, kSevenBits = 90, kEightBits = 91, kInputSpeed = 128, kOutputSpeed = 129;
constexpr uint32_t kNoCharacter = 255;
constexpr uint32_t kSlowestSpeed = 75;

void Apply(uint8_t opcode, uint32_t value, termios& attributes) {
  const auto isMeant = [opcode](const auto& known) { return known.opcode == opcode; };
  const auto* const character = std::ranges::find_if(kCharacters, isMeant);
  if (character != std::end(kCharacters)) {
    attributes.c_cc[character->index] =
        value == kNoCharacter ? _POSIX_VDISABLE : static_cast<cc_t>(value);
    return;
  }
  const auto* const flag = std::ranges::find_if(kFlags, isMeant);
  if (flag != std::end(kFlags)) {
    tcflag_t& word = attributes.*flag->word;
    word = value != 0 ? word | flag->flag : word & ~flag->flag;
  } else if ((opcode == kSevenBits || opcode == kEightBits) && value != 0) {
    attributes.c_cflag &= ~static_cast<tcflag_t>(CSIZE);
    attributes.c_cflag |= opcode == kSevenBits ? CS7 : CS8;
  } else if ((opcode == kInputSpeed || opcode == kOutputSpeed) && value >= kSlowestSpeed) {
    cfsetspeed(&attributes, value);  // an unknown speed changes nothing
  }
}

}  // namespace

void ApplyTerminalModes(SSH2::SSHPacket::Bytes modes, termios& attributes) {
  SSH2::SSHPacket reader = SSH2::SSHPacket::View(modes);
  const SSH2::SSHPacketNoThrowScope noThrow(reader);
  uint8_t opcode;
  uint32_t value;
  while (reader.GetByte(&opcode) && opcode != kEnd && reader.GetUInt32(&value)) {
    Apply(opcode, value, attributes);
  }
}
