#include "zoa-edge-api/records/xml.h"

#include <algorithm>
#include <expat.h>
#include <fmt/format.h>
#include <limits>
#include <ranges>

#include "base/c_function.h"
#include "base/owned.h"

namespace zoa_edge_api::xml {

namespace {

constexpr std::string_view schema_instance = "http://www.w3.org/2001/XMLSchema-instance";
constexpr std::string_view white_space = " \t\n\r";
constexpr std::string_view binds = "xmlns:";

std::string_view local_name(std::string_view name) { return name.substr(name.find(':') + 1); }

// Expat's own namespace mode refuses the unbound prefixes that devices send: only that of "nil" is looked up, here.
class Reader {
 public:
  Reader(std::string_view document, std::size_t deepest) : document_(document), deepest_(deepest) {
    XML_SetUserData(parser_.get(), this);
    XML_SetElementHandler(parser_.get(), base::c_function<&Reader::start>, base::c_function<&Reader::end>);
    XML_SetCharacterDataHandler(parser_.get(), base::c_function<&Reader::characters>);
    XML_SetCdataSectionHandler(parser_.get(), base::c_function<&Reader::toggle_cdata>,
                               base::c_function<&Reader::toggle_cdata>);
    XML_SetStartDoctypeDeclHandler(parser_.get(), base::c_function<&Reader::doctype>);
  }

  std::expected<Element, std::string> read() {
    if (XML_Parse(parser_.get(), document_.data(), static_cast<int>(document_.size()), true) == XML_STATUS_OK) {
      return std::move(root_);
    }
    if (!refusal_.empty()) return std::unexpected(std::string(refusal_));
    return std::unexpected(fmt::format("{} at line {} column {}", XML_ErrorString(XML_GetErrorCode(parser_.get())),
                                       XML_GetCurrentLineNumber(parser_.get()),
                                       XML_GetCurrentColumnNumber(parser_.get()) + 1));
  }

 private:
  struct Binding {
    std::string prefix;
    bool is_schema_instance;
  };
  struct Open {
    Element element;
    std::size_t outer_bindings;
    std::size_t kept = 0;  // of its text: what follows is white space so far
  };

  void start(const char* name, const char** attributes) {
    if (open_.size() == deepest_) return refuse("recursion limit exceeded");
    open_.push_back({{.name = std::string(local_name(name))}, bindings_.size()});
    for (const char** pair = attributes; *pair; pair += 2) {
      const std::string_view key = pair[0];
      if (key.starts_with(binds))
        bindings_.push_back({std::string(key.substr(binds.size())), pair[1] == schema_instance});
    }
    for (const char** pair = attributes; *pair; pair += 2) {
      const std::string_view value = pair[1];
      if (is_nil(pair[0]) && (value == "true" || value == "1")) open_.back().element.nil = true;
    }
  }

  bool is_nil(std::string_view key) const {
    const auto colon = key.find(':');
    if (colon == key.npos || key.substr(colon + 1) != "nil") return false;
    const auto innermost_first = bindings_ | std::views::reverse;
    const auto binding = std::ranges::find(innermost_first, key.substr(0, colon), &Binding::prefix);
    return binding != innermost_first.end() && binding->is_schema_instance;
  }

  void end(const char*) {
    if (!refusal_.empty()) return;  // expat still ends an empty element that it was stopped at
    Open closed = std::move(open_.back());
    open_.pop_back();
    bindings_.resize(closed.outer_bindings);
    closed.element.text.resize(closed.kept);
    (open_.empty() ? root_ : open_.back().element.children.emplace_back()) = std::move(closed.element);
  }

  void characters(const char* data, int size) {
    if (!refusal_.empty()) return;
    std::string_view piece(data, static_cast<std::size_t>(size));
    Open& open = open_.back();
    std::string& text = open.element.text;
    // A reference comes as a piece of its own; only the document tells it from the character itself.
    if (in_cdata_ ||
        document_.substr(static_cast<std::size_t>(XML_GetCurrentByteIndex(parser_.get()))).starts_with('&')) {
      text += piece;
      open.kept = text.size();
      return;
    }
    if (text.empty()) piece.remove_prefix(std::min(piece.find_first_not_of(white_space), piece.size()));
    if (const auto last = piece.find_last_not_of(white_space); last != piece.npos) open.kept = text.size() + last + 1;
    text += piece;
  }

  void toggle_cdata() { in_cdata_ = !in_cdata_; }
  void doctype(const char*, const char*, const char*, int) { refuse("a DOCTYPE is not allowed"); }

  void refuse(std::string_view why) {
    refusal_ = why;
    XML_StopParser(parser_.get(), false);
  }

  std::string_view document_;
  std::size_t deepest_;
  base::Owned<XML_ParserStruct, XML_ParserFree> parser_{XML_ParserCreate("UTF-8")};
  std::vector<Open> open_;
  std::vector<Binding> bindings_;
  bool in_cdata_ = false;
  std::string_view refusal_;
  Element root_;
};

}  // namespace

std::expected<Element, std::string> read(std::string_view document, std::size_t deepest) {
  if (document.size() > std::numeric_limits<int>::max()) return std::unexpected("the document is too long");
  return Reader(document, deepest).read();
}

}  // namespace zoa_edge_api::xml
