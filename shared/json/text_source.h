// Walks a JSON text for the record reader (reader.h): one pass, no copy of the text, nothing kept but the position.
// What has to be looked at before it can be understood (a choice whose tag comes late, members that belong to a
// flattened part) is checked and passed over first and then read a second time from where it stands: it is "held".
#pragma once

#include <cstdint>
#include <deque>
#include <string>
#include <string_view>

#include "json/error.h"
#include "json/number.h"
#include "json/source.h"
#include "json/type.h"

namespace json {

class TextSource {
 public:
  // Where the reader stands in an array or object that it entered.
  struct Inside {
    bool first = true;
  };
  using Mark = const char*;

  // The 128th array or object inside one another is refused.
  TextSource(std::string_view text, Error& error, int levels = 127)
      : begin_(text.data()), end_(text.data() + text.size()), at_(begin_), depth_(levels), error_(error) {}

  Style style() const { return held_until_ ? Style::held : Style::text; }

  // What comes next, without taking it; `none` where no value begins.
  Kind peek();

  // Each takes the value that `peek` announced. False: the error is set.
  bool null();
  bool boolean(bool& b);
  bool number(Number& n);
  bool string(std::string_view& s);  // stands until the next string is taken

  bool enter(Inside& inside);  // an array or object
  Next next_element(Inside& inside);
  Next next_member(Inside& inside, std::string_view& key);
  bool colon();  // between a key and its value
  // A shortcut where the next member may be expected: takes its key and colon, or nothing.
  bool next_is(Inside& inside, const Field& field) {
    const char* at = at_;
    if (!inside.first) {
      if (at == end_ || *at != ',') return false;
      ++at;
    }
    if (!begins_with(at, field.quoted)) return false;
    inside.first = false;
    at_ = at + field.quoted.size();
    return true;
  }
  // The same for the tag of a choice: whether the object that comes next begins with it.
  bool tag_is_first(std::string_view tag) const;
  // For a record that takes no more elements: fails when there are any.
  bool end_of_elements(Inside& inside, std::size_t taken);

  // An object with one member, which names the variant of a choice; its value is read between the two calls.
  bool enter_single(Inside& inside, std::string_view& key);
  bool leave_single(Inside& inside);

  bool skip();
  bool value(Value& value);
  bool raw(std::string& text);  // as it stands

  Mark mark();  // of the value that comes next
  // Stands at the mark again, while in scope. The faults found there are reported where the source stood before:
  // behind the value that had to be held.
  class Held {
   public:
    Held(TextSource& source, Mark mark);
    ~Held();
    Held(const Held&) = delete;

   private:
    TextSource& source_;
    const char* at_;
    const char* held_until_;
    int depth_;
  };

  bool finish();  // only white space may follow
  void locate();  // gives the error its position

  // A fault of the record, at the last byte that was read.
  bool data_error(Error::Reason reason, std::string text);
  // `peek` said `none`: there is no value.
  bool no_value();

 private:
  friend class Held;

  bool syntax(std::string_view text, const char* at);
  bool end_of_input(std::string_view text);
  bool fail(Error::Kind kind, std::string text, const char* at);
  char space() {  // skips white space; the byte that follows, 0 at the end
    return at_ != end_ && *at_ > ' ' ? *at_ : long_space();
  }
  char long_space();
  bool begins_with(const char* at, std::string_view padded) const;
  bool word(std::string_view expected);
  bool escape(std::string& out);
  bool hex4(std::uint32_t& unit);
  void plain();  // passes over what needs no care in a string
  bool utf8();
  bool not_single();
  bool array(Value& value);
  bool object(Value& value);

  const char* const begin_;
  const char* const end_;
  const char* at_;
  const char* held_until_ = nullptr;
  const char* fault_at_ = nullptr;
  int depth_;
  std::string unescaped_;
  std::deque<Value> elements_;
  std::deque<Object::Member> members_;
  Error& error_;
};

}  // namespace json
