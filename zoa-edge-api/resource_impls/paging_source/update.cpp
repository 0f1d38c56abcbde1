#include "zoa-edge-api/resource_impls/paging_source/update.h"

#include "audio_common/logging.h"
#include "zoa-edge-api/records/paging_kinds.h"
#include "zoa-edge-api/resource_impls/paging_source/availability.h"
#include "zoa-edge-api/resource_impls/paging_source/device_input.h"
#include "zoa-edge-api/resource_impls/paging_source/priorities.h"
#include "zoa-edge-api/resource_impls/paging_source/sip_changes.h"
#include "zoa-edge-api/resource_impls/paging_source/sip_details.h"

namespace zoa_edge_api::paging_source {

namespace {

Result<> check_options(const PagingSourceUpdateOption& options, const PagingKind& kind) {
  const std::pair<bool, std::string_view> refusals[] = {
      {options.external_rtp_host && !kind.is.external, "external rtp host"},
      {options.sip && !kind.is.sip, "sip"},
      {options.destinations && kind.is.talkback, "destination"},
  };
  for (const auto& [refused, option] : refusals) {
    if (refused)
      return failure(ErrorKind::RequestInvalidParameters, "{} option not allowed for {}", option, kind.display_name);
  }
  return {};
}

void log_missing(std::string_view alias) {
  audio_common::log::warn("zoa_dezu_api::resource_impls::paging_source::utility",
                          "CA certificate \"{}\" not found during update instance", alias);
}

class Update {
 public:
  Update(Change& change, Row row, PagingSourceUpdateProperties body)
      : change_(change),
        context_(change.context),
        kind_(kind_of(row.source_type)),
        row_(std::move(row)),
        body_(std::move(body)),
        options_(body_.options.value_or(PagingSourceUpdateOption())) {}

  // All that can be refused before anything is changed. It takes the site, so that no copy waits for a device.
  Result<> prepare(AudioSite site) {
    if (const auto allowed = check_options(options_, kind_); !allowed) return allowed;
    if (body_.prio) body_.prio = resolve_paging_prio(*body_.prio, site, row_.zone_id);
    const auto chain = find_paging_zone_selection_chain(site, row_.zone_id, kind_.type);
    if (!chain) return passed_on(chain);
    name_ = chain->zone->nice_name;
    if (kind_.is.external) return {};  // a "deviceId" means nothing to it

    old_device_ = chain->source->device.id;
    if (options_.device_id != old_device_) new_device_ = options_.device_id;
    return new_device_ ? check_device(site, change_.rows.all(), *new_device_, kind_.type) : Result<>();
  }

  Task<Result<PagingSourceReadProperties>> run(bool minimal) {
    const auto devices = co_await apply_device_changes();
    if (!devices) co_return passed_on(devices);
    const auto sent = co_await change_site();
    if (!sent) co_return passed_on(sent);

    if (new_device_) row_.device_id = new_device_;
    if (body_.sound_profile) row_.use_default_sound_profile = body_.sound_profile == SoundProfileSetting::Default;
    if (body_.latency) row_.use_default_latency = body_.latency == LatencySetting::Default;
    change_.rows.update(row_);

    if (old_device_) {
      remove_client_certificate_after_commit(context_, *old_device_, replaced_.client);
      const auto removed = co_await remove_ca_certificates(context_, *old_device_, replaced_.ca, log_missing);
      if (!removed) co_return passed_on(removed);
    }

    const auto site = read_site_in_step(change_);
    if (!site) co_return passed_on(site);
    auto instance = co_await build_instance_by_id(context_.leader, *site, row_, minimal);
    if (instance) announce(*site);
    co_return instance;
  }

 private:
  Task<Result<>> apply_device_changes() {
    if (!new_device_) {
      if (!options_.sip) co_return Result<>();
      co_return co_await change_sip(context_, *old_device_, row_, name_, *options_.sip, replaced_);
    }
    const auto switched = co_await move_input(context_, *new_device_, kind_.type);
    if (!switched || !kind_.is.sip) co_return switched;
    const SipUpdateProperties given = options_.sip.value_or(SipUpdateProperties());
    const bool is_shared = sharers_of_account(change_.rows.all(), row_) > 1;
    co_return co_await move_sip(context_, *old_device_, *new_device_, row_, name_, given, replaced_, is_shared);
  }

  Task<Result<>> change_site() {
    const auto site = co_await read_site_showing(context_, new_device_, kind_.type);
    if (!site) co_return passed_on(site);
    follow_paging_zones(change_, *site);
    const auto row = change_.rows.get(row_.id);
    if (!row) co_return passed_on(row);
    if (row->source_type != row_.source_type || row->device_id != row_.device_id) {
      co_return failure(ErrorKind::Conflict, "Paging source {} was moved by others meanwhile", text(row_.id));
    }
    if (new_device_) {
      const auto still_free = check_device(*site, change_.rows.all(), *new_device_, kind_.type);
      if (!still_free) co_return still_free;
    }
    const auto chain = find_paging_zone_selection_chain(*site, row_.zone_id, kind_.type);
    if (!chain) co_return passed_on(chain);
    placement_ = place_priority(body_.prio, *site, change_.rows.all(), row_.zone_id);
    const auto batch = make_batch(*site, *chain);
    if (!batch) co_return passed_on(batch);

    undo::RevertUpdatePagingSource checkpoint = present_values(row_, *chain);
    checkpoint.new_device = new_device_.has_value();
    take_if_given(checkpoint.target_device_id, new_device_);
    checkpoint.audio_site_priority_patch = placement_.moves;
    co_await save_checkpoint(context_, checkpoint);
    co_return co_await send_batch(context_, *batch);
  }

  Result<Batch> make_batch(const AudioSite& site, const ZoneChain& chain) const {
    // The source of another device starts from nothing.
    SoundChoice choice = new_device_ ? sound_choice_of(row_, chain) : SoundChoice();
    take_if_given(choice.sound_profile, body_.sound_profile);
    take_if_given(choice.latency, body_.latency);
    const auto sound = resolve_sound_and_latency_update(context_.db, choice);
    if (!sound) return passed_on(sound);

    UpdateDestinations destinations = options_.destinations.value_or(UpdateDestinations());
    if (new_device_ && kind_.is.talkback) destinations = {std::vector<Uuid>(), std::vector{*new_device_}};
    return update_paging_source(site, chain,
                                {.new_device = new_device_,
                                 .nice_name = body_.nice_name,
                                 .sound = *sound,
                                 .gain_offset = body_.gain_offset,
                                 .prio = placement_.priority,
                                 .moves = placement_.moves,
                                 .destinations = std::move(destinations),
                                 .host = options_.external_rtp_host.value_or(UpdateExternalRtpHost())});
  }

  void announce(const AudioSite& site) {
    const std::string path = instance_path(instances_path, row_.id);
    std::vector<ResourceChange> changes;
    if (new_device_) {
      add_availability(changes, PatchOperation::Add, site, change_.rows.all(), new_device_);
      if (kind_.shows_input_enabled()) {
        changes.push_back(ResourceChange::add(path, json::Object{{"options", json::Object{{"inputEnabled", true}}}}));
      }
      add_availability(changes, PatchOperation::Add, site, change_.rows.all(), old_device_);
    }
    json::Value given = json::value(body_);
    if (new_device_ || options_.external_rtp_host) {
      const bool active = zone_source_flag(site, row_.zone_id);
      context_.publish_paging_source_active(row_.id, active);
      given.object()->set("active", active);
    }
    changes.push_back(ResourceChange::add(path, std::move(given)));
    changes.insert(changes.end(), placement_.notifications.begin(), placement_.notifications.end());
    context_.notify(std::move(changes));
  }

  Change& change_;
  RequestContext& context_;
  const PagingKind& kind_;
  Row row_;
  PagingSourceUpdateProperties body_;
  const PagingSourceUpdateOption options_;
  std::optional<std::string> name_;  // before the update
  std::optional<Uuid> old_device_;
  std::optional<Uuid> new_device_;  // only of a move
  ReplacedCertificates replaced_;
  PriorityPlacement placement_;
};

}  // namespace

Task<Result<PagingSourceReadProperties>> update_instance(Change& change, Uuid id, PagingSourceUpdateProperties body,
                                                         bool minimal) {
  auto site = read_site_in_step(change);
  if (!site) co_return passed_on(site);
  auto row = change.rows.get(id);
  if (!row) co_return passed_on(row);
  Update update(change, std::move(*row), std::move(body));
  const auto fine = update.prepare(std::move(*site));
  if (!fine) co_return passed_on(fine);
  co_return co_await update.run(minimal);
}

}  // namespace zoa_edge_api::paging_source
