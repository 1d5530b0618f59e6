#include "platform/store/aws.h"

#include <gtest/gtest.h>

#include "platform/http/crypto.h"
#include "platform/store/expiring_cache.h"

namespace tamber::platform {
namespace {

// The examples of the protocol's manual.
TEST(AwsSignature, IsWhatTheServiceComputes) {
  struct Case {
    HttpRequest request;
    const char* signature;
  };
  auto at = std::chrono::system_clock::from_time_t(1369353600);  // 2013-05-24
  AwsCredential credential{"AKIAIOSFODNN7EXAMPLE", "wJalrXUtnFEMI/K7MDENG/bPxRfiCYEXAMPLEKEY"};
  std::string host = "https://examplebucket.s3.amazonaws.com:443";
  for (auto& [request, signature] : {
           Case{{.url = host + "/test.txt", .headers = {{"Range", "bytes=0-9"}}},
                "f0e8bdb87c964420e857bd35b5d6ed310bd44f0170aba48dd91039c6036bdb41"},
           Case{{.url = host + "/?lifecycle"}, "fea454ca298b7da1c68078a5d1bdbfbbe0d65c699e0f91ac7a200a0136783543"},
           Case{{.url = host + "/?prefix=J&max-keys=2"},
                "34b48302e7b5fa45bde8084f4b7868a86f0a534bc59db6670ed5711ef69dc6f7"},
       }) {
    HttpRequest made = request;
    sign_aws(made, credential, "us-east-1", "s3", to_hex(sha256({})), at);
    EXPECT_EQ(made.headers.back().first, "Authorization");
    EXPECT_TRUE(made.headers.back().second.ends_with(signature)) << made.headers.back().second;
  }
}

TEST(AwsCredentials, AreAskedForWhenTheyAreAboutToExpire) {
  using namespace std::chrono_literals;
  int asked = 0;
  std::chrono::seconds lifetime = 59s;  // of the first one: too short to be kept
  auto credentials = cached_until_expiry<AwsCredential>(
      [&]() -> Result<AwsCredential> {
        return AwsCredential{std::to_string(++asked), "secret", "", std::chrono::system_clock::now() + lifetime};
      },
      60s);
  EXPECT_EQ(credentials()->key_id, "1");
  lifetime = 1h;
  EXPECT_EQ(credentials()->key_id, "2");
  EXPECT_EQ(credentials()->key_id, "2");
  EXPECT_EQ(asked, 2);

  asked = 2;
  auto failing = cached_until_expiry<AwsCredential>(
      [&]() -> Result<AwsCredential> {
        if (++asked == 3) return fail(kHttpError, "service", "not now");
        return AwsCredential{"later", "secret"};
      },
      60s);
  EXPECT_FALSE(failing());
  EXPECT_EQ(failing()->key_id, "later");
  EXPECT_EQ(failing()->key_id, "later");
  EXPECT_EQ(asked, 4);
}

}  // namespace
}  // namespace tamber::platform
