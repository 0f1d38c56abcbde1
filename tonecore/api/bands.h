// What the library knows of bands and of the blocks that they go to. Constant.
#pragma once

#include <span>

#include "da_eq.h"
#include "tonecore.h"

namespace tonecore {

// By da_eq_block.
inline constexpr std::size_t da_vtable::*bands_of_block[]{&da_vtable::compensation_eq_bands,
                                                          &da_vtable::eq_bands,
                                                          &da_vtable::sound_profile_eq_bands,
                                                          &da_vtable::enhancement_eq_bands,
                                                          &da_vtable::vereviz_eq_bands,
                                                          &da_vtable::protection_eq_bands,
                                                          &da_vtable::xo_eq_bands};

// Others would be lost on their way to the store: JSON has no unknown types, and no numbers that aren't finite.
bool have_json_form(std::span<const da_eq_band> bands);

// The limits are the same for every equalizer.
da_eq_capabilities eq_capabilities(std::size_t bands);

}  // namespace tonecore
