// The lines of a debug print that tell what a port can do.
#pragma once

#include <span>

#include "tonecore.h"

namespace tonecore {

void print_choice(const char* prefix, const char* name, bool supported);
void print_choices(std::span<const uint32_t> supported, const char* (*name_of)(int));
void print_frequencies(const da_int_range& range);
void print_gains(const da_double_range& range);
void print_equalizer(const da_eq_capabilities& equalizer);

void print_enhancements(const da_capabilities& port);
void print_tone_generator(const da_capabilities& port);
void print_mixer(const da_capabilities& port);
void print_filter_banks(const da_capabilities& port);
void print_crossover(const da_capabilities& port);

}  // namespace tonecore
