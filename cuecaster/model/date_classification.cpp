#include "cuecaster/model/date_classification.h"

#include "cuecaster/model/errors.h"

namespace cuecaster::model {

std::expected<bool, ApiError> DateClassifier::date_classification_holds(const DateClassification& classification,
                                                                        Date date) {
  if (date != date_) named_.clear();
  date_ = date;
  return holds(classification);
}

std::expected<bool, ApiError> DateClassifier::holds(const DateClassification& classification) {
  using Result = std::expected<bool, ApiError>;
  struct Evaluate {
    DateClassifier& self;
    const Date date = self.date_;

    Result operator()(const OnDate& c) const { return evaluate_date_test(c.test, date); }
    Result operator()(const OnDayOfTheMonth& c) const {
      return evaluate_date_test(c.test, static_cast<std::int32_t>(static_cast<unsigned>(date.civil().day())));
    }
    Result operator()(const InMonth& c) const {
      return evaluate_date_test(c.test, std::uint32_t{static_cast<unsigned>(date.civil().month())});
    }
    Result operator()(const InYear& c) const {
      return evaluate_date_test(c.test, static_cast<std::uint32_t>(static_cast<int>(date.civil().year())));
    }
    Result operator()(const OnDayOfTheWeek& c) const { return evaluate_date_test(c.test, date.weekday()); }
    Result operator()(const Not& c) const {
      const Result inner = self.holds(*c.inner);
      return inner ? Result(!*inner) : inner;
    }
    Result operator()(const Any& c) const { return self.one_is(true, c.elements); }
    Result operator()(const All& c) const {
      const Result one_fails = self.one_is(false, c.elements);
      return one_fails ? Result(!*one_fails) : one_fails;
    }
    Result operator()(const Matches& c) const { return self.named_holds(c.id); }
  };
  return std::visit(Evaluate{*this}, classification);
}

std::expected<bool, ApiError> DateClassifier::one_is(bool wanted, const std::vector<DateClassification>& elements) {
  for (const DateClassification& element : elements) {
    const auto result = holds(element);
    if (!result) return result;
    if (*result == wanted) return true;
  }
  return false;
}

std::expected<bool, ApiError> DateClassifier::named_holds(const std::string& id) {
  const auto found = table_.find(id);
  const auto known = named_.find(id);
  if (known != named_.end() && known->second != Known::being_evaluated) return known->second == Known::holds;
  if (found == table_.end() || known != named_.end() || chain_ == longest_reference_chain) {
    return std::unexpected(recursive_definition_error(id, date_classifications_resource, {}));
  }

  named_.emplace(found->first, Known::being_evaluated);
  ++chain_;
  const auto result = holds(found->second);
  --chain_;
  if (result)
    named_[found->first] = *result ? Known::holds : Known::does_not;
  else
    named_.erase(found->first);
  return result;
}

}  // namespace cuecaster::model
