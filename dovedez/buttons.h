// The accessory's six buttons, each with an LED beside it, and what they are called everywhere.
#pragma once

#include <array>
#include <cstdint>
#include <initializer_list>
#include <optional>
#include <string_view>

namespace dovedez {

enum class Button : std::uint8_t { Mute, VolUp, VolDown, Ch1, Ch2, Ch3 };

struct ButtonRow {
  Button button;
  const char* log_name;
  const char* name;  // on the bus and on the command line
  std::int32_t port_index;
  const char* port_name;
};

inline constexpr std::array<ButtonRow, 6> buttons{{
    {Button::Mute, "Mute", "mute", 1005, "Mute button"},
    {Button::VolUp, "VolUp", "vol_up", 1003, "Volume up button"},
    {Button::VolDown, "VolDown", "vol_down", 1004, "Volume down button"},
    {Button::Ch1, "Ch1", "ch1", 1000, "Source 1 button"},
    {Button::Ch2, "Ch2", "ch2", 1001, "Source 2 button"},
    {Button::Ch3, "Ch3", "ch3", 1002, "Source 3 button"},
}};

constexpr const ButtonRow& row_of(Button button) { return buttons[std::size_t(button)]; }

constexpr std::optional<Button> button_named(std::string_view name) {
  for (const ButtonRow& row : buttons)
    if (name == row.name) return row.button;
  return std::nullopt;
}

// Which LEDs are lit.
class LedSet {
 public:
  constexpr LedSet() = default;
  constexpr LedSet(std::initializer_list<Button> lit) {
    for (const Button button : lit) set(button, true);
  }

  constexpr void set(Button button, bool lit) { field_ = lit ? field_ | bit(button) : field_ & ~bit(button); }
  constexpr void flip(Button button) { field_ ^= bit(button); }
  constexpr std::uint32_t led_field() const { return field_; }  // as on the wire
  bool operator==(const LedSet&) const = default;

 private:
  static constexpr std::uint32_t bit(Button button) { return 1u << unsigned(button); }
  std::uint32_t field_ = 0;
};

}  // namespace dovedez
