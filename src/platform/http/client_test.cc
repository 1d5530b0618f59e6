#include "platform/http/client.h"

#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <thread>

namespace tamber::platform {
namespace {

// Answers each request with the number of its connection, and one for "large" with the beginning of a gigabyte.
class CountingServer {
 public:
  CountingServer() {
    sockaddr_in address{.sin_family = AF_INET, .sin_addr = {htonl(INADDR_LOOPBACK)}};
    socklen_t size = sizeof address;
    if (::bind(listener_, reinterpret_cast<sockaddr*>(&address), size) != 0 || ::listen(listener_, 16) != 0 ||
        ::getsockname(listener_, reinterpret_cast<sockaddr*>(&address), &size) != 0)
      std::abort();
    url = "http://127.0.0.1:" + std::to_string(ntohs(address.sin_port)) + "/";
    accepting_ = std::thread([this] {
      for (int connection; (connection = ::accept(listener_, nullptr, nullptr)) >= 0;)
        std::thread(answer, connection, ++accepted_).detach();
    });
  }
  ~CountingServer() {
    ::shutdown(listener_, SHUT_RDWR);
    accepting_.join();
    ::close(listener_);
  }

  std::string url;

 private:
  static void answer(int connection, int number) {
    char request[4096];
    for (ssize_t size; (size = ::read(connection, request, sizeof request)) > 0;) {
      bool large = std::string_view(request, size).contains("/large ");
      std::string response =
          "HTTP/1.1 200 OK\r\nContent-Length: " + std::string(large ? "1000000000\r\n\r\n" : "1\r\n\r\n");
      if (!large) response += std::to_string(number);
      (void)!::write(connection, response.data(), response.size());
    }
    ::close(connection);
  }

  const int listener_ = ::socket(AF_INET, SOCK_STREAM, 0);
  int accepted_ = 0;
  std::thread accepting_;
};

TEST(HttpClient, SharesConnectionsWithClientsOfTheSameOptions) {
  CountingServer server;
  auto connection = [&](HttpClient& client) { return client.send({.url = server.url}).value().body; };
  std::optional<HttpClient> first(std::in_place, HttpOptions());
  HttpClient second({}), other({.user_agent = "other"});
  EXPECT_EQ(connection(*first), "1");
  EXPECT_EQ(connection(second), "1");
  EXPECT_EQ(connection(other), "2");
  first.reset();
  EXPECT_EQ(connection(second), "1");
}

TEST(HttpClient, DoesNotShareConnectionsWithAForkedProcess) {
  CountingServer server;
  auto connection = [&](HttpClient& client) { return client.send({.url = server.url}).value().body; };
  HttpClient client({}), unused({});
  EXPECT_EQ(connection(client), "1");
  pid_t child = fork();
  if (child == 0) _exit(connection(unused) == "2" && connection(client) == "2" ? 0 : 1);
  int status = -1;
  ::waitpid(child, &status, 0);
  EXPECT_EQ(status, 0);
  EXPECT_EQ(connection(client), "1");
}

TEST(HttpClient, DoesNotRetryWhatIsTooLarge) {
  CountingServer server;
  HttpClient client({});
  EXPECT_TRUE(client.send({.url = server.url + "large"}).error().is(kHttpImpossible));
  EXPECT_EQ(client.send({.method = "HEAD", .url = server.url + "large"}).value().header("content-length"),
            "1000000000");
}

}  // namespace
}  // namespace tamber::platform
