#include <gtest/gtest.h>

#include "zoa-edge-api/records/patches.h"
#include "zoa-edge-api/records/site_records.h"

namespace zoa_edge_api {
namespace {

const std::string id = R"("id":"6f2ba2ae-ea61-5198-b324-1ac5092b91c5")";

template <class T>
std::string fault_in(const std::string& members) {
  const auto record = json::read<T>("{" + members + "}");
  return record ? "" : record.error().text;
}

TEST(SiteRecords, WhatIsRefusedAndWhatIsSkipped) {
  const std::pair<std::string, std::string> cases[] = {
      {fault_in<ExternalSource>(id + R"(,"type":"externalRtp","latency":"default","more":1)"), ""},
      {fault_in<ExternalSource>(id), "missing field `type`"},
      {fault_in<ExternalSource>(id + R"(,"type":"sip")"), "unknown variant `sip`, expected `externalRtp`"},
      {fault_in<ExternalSource>(id + R"(,"type":"externalRtp","address":"192.168.1.10")"),
       "address is not in multicast range (224.0.0.0 - 239.255.255.255)"},
      {fault_in<Reference>(id + R"(,"type":"anything")"), ""},
      {fault_in<Reference>(id + R"(,"type":1)"), "data did not match any variant of untagged enum ReferenceType"},
      {fault_in<Zone>(R"("tags":[0])"), "data did not match any variant of untagged enum Tag"},
      {fault_in<DefaultLocalSourceMapping>(R"("class":"a","prioOffset":-1,"enabled":true,"more":1)"), ""},
      {fault_in<SourceStatus>(R"("active":true,"gain":3)"),
       "unknown field `gain`, expected one of `active`, `connectionType`, `inputEnabled`, `possibleConnectionTypes`"},
  };
  for (const auto& [found, expected] : cases) EXPECT_EQ(found, expected);
}

TEST(SiteRecords, ATagIsKnownByItsExactName) {
  const Zone zone{.tags = json::read<std::vector<Tag>>(R"(["Physical",{"calibration":null},"pagingSource"])").value()};
  EXPECT_FALSE(zone.has(ZoneTag::Physical));
  EXPECT_TRUE(zone.has(ZoneTag::Calibration) && zone.has(ZoneTag::PagingSource));
}

TEST(Patches, ARemovalHasAValueForTheLeaderOnly) {
  EXPECT_EQ(json::compact(JsonPatchEntry{PatchOperation::Remove, "/x"}), R"({"op":"remove","path":"/x","value":null})");
  EXPECT_EQ(json::compact(WebsocketChange{PatchOperation::Remove, "/x"}), R"({"op":"remove","path":"/x"})");
  EXPECT_FALSE(json::read<AudioSiteNotificationBody>(R"({"op":"add","path":"/x","value":null})").value().value);
}

}  // namespace
}  // namespace zoa_edge_api
