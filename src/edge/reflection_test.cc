// Reads the answers by field number with the stock library, so that a slip in our own description
// of the protocol cannot hide itself.

#include "edge/reflection.h"

#include <vector>

#include <fmt/core.h>
#include <google/protobuf/descriptor.h>
#include <google/protobuf/descriptor.pb.h>
#include <google/protobuf/descriptor_database.h>
#include <google/protobuf/unknown_field_set.h>

#include "base/testing/test.h"
#include "edge/testing/raw_http2.h"
#include "edge/testing/test_port.h"

namespace kelbrant::edge {
namespace {

namespace proto = google::protobuf;
using testing::Contains;
using testing::ElementsAre;

constexpr int kByFileName = 3, kBySymbol = 4, kExtensionNumbers = 6, kListServices = 7;
constexpr int kOriginalRequest = 2, kFiles = 4, kExtensions = 5, kServices = 6, kError = 7;

std::vector<Bytes> fields(const Bytes& message, int number) {
  proto::UnknownFieldSet all;
  EXPECT_TRUE(all.ParseFromString(message));
  std::vector<Bytes> found;
  for (int i = 0; i < all.field_count(); ++i) {
    if (all.field(i).number() == number) found.push_back(all.field(i).length_delimited());
  }
  return found;
}

Bytes ask(const TestPort& port, int question, const std::string& text, int answer,
          std::string_view version = "v1") {
  const Bytes request =
      Bytes{static_cast<char>(question << 3 | 2), static_cast<char>(text.size())} + text;
  const std::string path =
      fmt::format("/grpc.reflection.{}.ServerReflection/ServerReflectionInfo", version);
  const Bytes reply = RawHttp2(port.address()).call(path, framed(request)).body.substr(5);
  EXPECT_THAT(fields(reply, kOriginalRequest), ElementsAre(request));
  return fields(reply, answer).at(0);
}

TEST(Reflection, ListsTheServicesOfTheSchemaInBothVersions) {
  const TestPort port;
  for (const char* version : {"v1", "v1alpha"}) {
    std::vector<std::string> names;
    for (const Bytes& service : fields(ask(port, kListServices, "", kServices, version), 1)) {
      names.push_back(fields(service, 1).at(0));
    }
    EXPECT_THAT(names, Contains("kelbrant.v1.MetaService"));
    EXPECT_THAT(names, testing::Each(testing::StartsWith("kelbrant.v1.")));
    EXPECT_EQ(names.size(), 13);
  }
}

TEST(Reflection, GivesTheFileOfANameWithAllThatItImports) {
  const TestPort port;
  const std::pair<int, std::string> questions[] = {{kByFileName, "kelbrant/v1/query.proto"},
                                                   {kBySymbol, "kelbrant.v1.QueryService"},
                                                   {kBySymbol, "kelbrant.v1.QueryService.Search"},
                                                   {kBySymbol, "kelbrant.v1.CypherRequest.params"},
                                                   {kBySymbol, "kelbrant.v1.RoutingError.detail"},
                                                   {kBySymbol, "kelbrant.v1.Consistency"}};
  for (const auto& [question, name] : questions) {
    proto::SimpleDescriptorDatabase files;
    std::vector<std::string> names;
    for (const Bytes& encoded : fields(ask(port, question, name, kFiles), 1)) {
      proto::FileDescriptorProto file;
      ASSERT_TRUE(file.ParseFromString(encoded) && files.Add(file));
      names.push_back(file.name());
    }
    EXPECT_EQ(names.at(0), "kelbrant/v1/query.proto") << name;
    EXPECT_NE(proto::DescriptorPool(&files).FindServiceByName("kelbrant.v1.QueryService"), nullptr);
  }
  ask(port, kBySymbol, "kelbrant.v1.EmbedderStatus.State", kFiles);
  ask(port, kExtensionNumbers, "kelbrant.v1.CypherRequest", kExtensions);
  for (const int question : {kByFileName, kBySymbol, kExtensionNumbers}) {
    EXPECT_THAT(ask(port, question, "nothing", kError), testing::StartsWith(hex_bytes("08 05")));
  }
}

TEST(Reflection, LimitsTheStreamsOfAPort) {
  const TestPort port;
  constexpr std::string_view kPath = "/grpc.reflection.v1.ServerReflection/ServerReflectionInfo";
  const Bytes question = framed(hex_bytes("3A 00"));
  std::vector<std::unique_ptr<RawHttp2>> clients;
  std::vector<uint32_t> streams;
  for (int i = 0; i < 64; ++i) {
    RawHttp2& client = *clients.emplace_back(std::make_unique<RawHttp2>(port.address()));
    streams.push_back(client.open(kPath));
    client.offer(streams.back(), question);
    while (client[streams.back()].body.empty()) ASSERT_TRUE(client.read_frame());
  }
  RawHttp2 other(port.address());
  EXPECT_THAT(other.call(kPath, question).status(), testing::StartsWith("8 Too many"));
  clients[0]->send_all(streams[0], "");
  EXPECT_EQ(clients[0]->await_end(streams[0]).status(), "0");
  EXPECT_TRUE(eventually([&] { return other.call(kPath, question).status() == "0"; }));
}

}  // namespace
}  // namespace kelbrant::edge
