#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "zoa-edge-api/records/paging_kinds.h"
#include "zoa-edge-api/records/paging_requests.h"
#include "zoa-edge-api/records/rollback.h"

namespace zoa_edge_api {
namespace {

using Cases = std::initializer_list<std::pair<std::string, std::string>>;

const std::string id = R"("00000000-0000-4000-8000-000000000001")";

// Written again, or why it doesn't read.
template <class T>
std::string reread(const std::string& text) {
  const auto record = json::read<T>(text);
  return record ? json::compact(*record) : record.error().text;
}

TEST(PagingRequests, ACreationTakesTheOptionsOfItsKind) {
  const auto outcome = [](const std::string& text) -> std::string {
    const auto body = json::read<PagingSourceCreateProperties>(text);
    if (!body) return body.error().text;
    return json::compact(body->kind.type()) + json::compact(body->kind.device_id());
  };
  for (const auto& [text, expected] : Cases{
           {R"({"options":{"deviceId":)" + id + R"(},"prio":-32768,"type":"lineIn"})", R"("lineIn")" + id},
           {R"({"prio":"lowest","type":3,"options":{"deviceId":"auto"}})", R"("quirnPaging"null)"},
           {R"({"prio":1,"type":"sipPaging","options":{"deviceId":)" + id + "}}", R"("sipPaging")" + id},
           {R"({"prio":1,"type":"externalRtp","options":{}})", R"("externalRtp"null)"},
           {R"({"prio":1,"type":"sipPaging","options":{"deviceId":"AUTO"}})",
            R"(Invalid device id format: AUTO. Expected UUID or "auto")"},
           {R"({"prio":1,"type":"lineIn","options":{"externalRtpHost":{}}})",
            "unknown field `externalRtpHost`, expected `destinations` or `deviceId`"},
           {R"({"prio":1,"type":"externalRtp","options":[null,null]})",
            "invalid type: sequence, expected struct variant PagingSourceCreateTypeProperties::ExternalRtp"},
           {R"({"prio":1,"type":"externalRtp","options":{},"foo":1})", "unknown field `foo`"},
           {R"({"prio":1,"type":"quirnTalkback"})", "missing field `options`"},
           {R"({"prio":32768})", "data did not match any variant of untagged enum Prio"},
           {"{}", "missing field `prio`"},
       }) {
    EXPECT_EQ(outcome(text), expected) << text;
  }
  EXPECT_EQ(reread<CreateSipOptions>("{}"), "missing field `maxCallDuration`");
  EXPECT_EQ(as_update(json::read<CreateSipOptions>(R"({"maxCallDuration":7})").value()).max_call_duration, 7u);
}

TEST(PagingRequests, AnUpdateIsWrittenAsGivenButForItsSecrets) {
  const std::string login = R"({"server":"s","username":"u","password":"secret"})";
  EXPECT_EQ(reread<PagingSourceUpdateProperties>(
                R"({"niceName":null,"options":{"sip":{"sipAccount":{"password":"secret","sipProxies":[)" + login +
                R"(],"transportMode":{"extra":1,"type":"tls","clientCertificate":{"certificate":"c","key":"secret"}}},)"
                R"("sipOptions":{"turnServers":[)" +
                login + "]}}}}"),
            R"({"options":{"sip":{"sipAccount":{"sipProxies":[{"server":"s","username":"u"}],"transportMode":)"
            R"({"type":"tls","clientCertificate":{"certificate":"c"}}},)"
            R"("sipOptions":{"turnServers":[{"server":"s","username":"u"}]}}}})");
  EXPECT_EQ(reread<ClientCertificate>(R"({"certificate":"c"})"), "missing field `key`");
  EXPECT_EQ(reread<TransportModeUpdateProperties>(R"({"type":2})"),
            "invalid type: integer `2`, expected variant identifier");
  EXPECT_EQ(reread<TransportMode>(R"({"type":2})"), R"({"type":"udp"})");
}

TEST(Checkpoints, KeepTheirStoredForm) {
  for (const std::string& text : {
           R"({"RemoveAudioSitePagingSource":{"zone_id":)" + id +
               R"(,"device_id":null,"source_type":"externalRtp","audio_site_priority_patch":[{"id":)" + id +
               R"(,"prio":-1}]}})",
           R"({"CreateExternalPagingSource":{"zone_id":)" + id +
               R"(,"external_rtp_source":{"type":"ExternalSourceRollbackData","port":1,"address":"224.0.0.0",)"
               R"("niceName":null,"id":)" +
               id +
               R"(,"latency":"default","gainOffset":0.0,"soundProfile":null},)"
               R"("owner":null,"prio":4,"devices":[],"physical_zones":[],"dest_conf_id":)" +
               id + R"(,"source_select_id":)" + id + "}}",
           R"({"SetSipAccount":{"device_id":)" + id +
               R"(,"account":{"UserId":"u","Password":"p","Registrar":"r","PublicDomain":"d","Id":"i",)"
               R"("SIPSEnabled":false,"Transport":"tcp","MediaEncryption":"None","VerifyServerCertificate":false}}})",
       }) {
    EXPECT_EQ(reread<RollbackParameters>(text), text);
  }
  EXPECT_EQ(reread<RollbackParameters>(R"("RestoreLineIn")"), "invalid type: unit variant, expected struct variant");
}

TEST(PagingKinds, ShareADeviceUnlessTheyNeedTheSameOfIt) {
  std::string table;
  for (const PagingKind& one : paging_kinds) {
    for (const PagingKind& other : paging_kinds) table += is_compatible_with(one.type, other.type) ? 'T' : 'F';
    table += ' ';
  }
  EXPECT_EQ(table, "FTTFFTT TFTTTTT TTFFTTT FTFFFTT FTTFFFT TTTTFFT TTTTTTT ");
}

}  // namespace
}  // namespace zoa_edge_api
