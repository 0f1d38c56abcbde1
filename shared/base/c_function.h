// A member function as the plain function that a C host calls. No exception crosses that border: one ends the process.
//
//   int Level::process(spa_buffer*)      c_function<&Level::process>  is  int (*)(void* self, spa_buffer*)
//   void Daemon::on_signal(int number)   c_callback<&Daemon::on_signal>  is  void (*)(int number, void* self)
#pragma once

namespace base {

namespace detail {

template <auto member, class Self, class Result, class... Arguments>
struct CFunctions {
  static Result first(void* self, Arguments... arguments) noexcept {
    return (static_cast<Self*>(self)->*member)(arguments...);
  }
  static Result last(Arguments... arguments, void* self) noexcept { return first(self, arguments...); }
};

template <auto member, class Self, class Result, class... Arguments>
CFunctions<member, Self, Result, Arguments...> c_functions(Result (Self::*)(Arguments...));
template <auto member, class Self, class Result, class... Arguments>
CFunctions<member, Self, Result, Arguments...> c_functions(Result (Self::*)(Arguments...) const);

}  // namespace detail

// The object comes first, as in a plug-in's table of methods.
template <auto member>
inline constexpr auto c_function = &decltype(detail::c_functions<member>(member))::first;

// The object comes last, as a callback's user data.
template <auto member>
inline constexpr auto c_callback = &decltype(detail::c_functions<member>(member))::last;

}  // namespace base
