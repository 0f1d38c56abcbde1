#include <fmt/format.h>
#include <fmt/ranges.h>
#include <gtest/gtest.h>

#include "zoa-edge-api/records/soap.h"

namespace zoa_edge_api::soap {
namespace {

std::string enveloped(std::string_view body) {
  return fmt::format("<e:Envelope><e:Body>{}</e:Body></e:Envelope>", body);
}

std::string fault_with(std::string_view subcodes, std::string_view reason = "<Text xml:lang='en'>r</Text>") {
  return enveloped(fmt::format(
      "<Fault><Code><Value>env:Sender</Value>{}</Code><Reason>{}</Reason><Detail><Text>d</Text></Detail></Fault>",
      subcodes, reason));
}

std::string nested(std::size_t levels) {
  std::string subcodes;
  for (std::size_t i = 0; i < levels; ++i) subcodes += "<Subcode><Value>v</Value>";
  for (std::size_t i = 0; i < levels; ++i) subcodes += "</Subcode>";
  return subcodes;
}

// The subcodes, or why there are none.
std::string outcome(const std::string& xml) {
  const auto envelope = read_envelope(xml);
  if (!envelope) return envelope.error();
  return envelope->body.fault ? fmt::format("{}", fmt::join(envelope->body.fault->subcodes, "|")) : "no fault";
}

TEST(Soap, ReadsFaults) {
  const std::string xsi = "xmlns:i='http://www.w3.org/2001/XMLSchema-instance'";
  const std::string a = "<Subcode><Value>ter:A</Value>";
  const std::pair<std::string, std::string> cases[] = {
      {fault_with(a + "<x:Subcode>stray<x:Value>\n B <!-- c --></x:Value><Other/></x:Subcode></Subcode>"), "ter:A|B"},
      {fault_with("<Subcode><Value> &#32;a &amp; b&#x20;\r\n</Value></Subcode>"), " a & b "},
      {fault_with(a + "<Subcode i:nil='true' " + xsi + "/></Subcode>"), "ter:A"},
      {fault_with("<Subcode " + xsi + " i:nil='1'><Value>A</Value><Subcode/></Subcode>"), "A"},
      {fault_with(a + "<Subcode xsi:nil='true'/></Subcode>"), "missing field `Value`"},  // not that namespace
      {fault_with(""), "missing field `Subcode`"},
      {fault_with("<Subcode><Value> </Value></Subcode>"), "missing field `$value`"},
      {fault_with("<Subcode><Value>a<b/></Value></Subcode>"), "unexpected start tag `b`"},
      {fault_with(nested(1), "<Text>a</Text><Text>b</Text>"), "duplicate field `Text`"},
      {fault_with(nested(128)), "recursion limit exceeded"},
      {fault_with(nested(200'000)), "recursion limit exceeded"},
      {"<!DOCTYPE a [<!ENTITY b 'c'>]>" + enveloped("&b;"), "a DOCTYPE is not allowed"},
      {enveloped("&b;"), "undefined entity at line 1 column 21"},
      {enveloped("<DeleteCertificatesResponse/>"), "no fault"},
      {"<Envelope/>", "missing field `Body`"},
      {"", "no element found at line 1 column 1"},
  };
  for (const auto& [xml, expected] : cases) EXPECT_EQ(outcome(xml), expected) << xml.substr(0, 300);
  EXPECT_EQ(read_envelope(fault_with(nested(127))).value().body.fault->subcodes.size(), 127u);
}

TEST(Soap, ReadsACertificatesInformation) {
  const auto envelope = read_envelope(enveloped(
      "<tds:GetCertificateInformationResponse><tds:CertificateInformation><tt:CertificateID>a &lt;b</tt:CertificateID>"
      "<tt:KeyLength><x>1</x></tt:KeyLength><tt:SerialNum/><tt:Validity><tt:From>f</tt:From><tt:Until>u</tt:Until>"
      "</tt:Validity><tt:Extension><CertificateInformationExtension><CertificatePEM>\nBEGIN\nx&#10;END\n"
      "</CertificatePEM></CertificateInformationExtension></tt:Extension></tds:CertificateInformation>"
      "</tds:GetCertificateInformationResponse>"));
  const CertificateInformation information = envelope.value().body.certificate_information.value();
  EXPECT_EQ(information.certificate_id, "a <b");
  EXPECT_EQ(information.serial_num, "");
  EXPECT_EQ(information.validity.until, "u");
  EXPECT_EQ(information.certificate_pem, "BEGIN\nx\nEND");
}

}  // namespace
}  // namespace zoa_edge_api::soap
