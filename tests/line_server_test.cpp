// Tests that each connection can send one line and gets one answer, even if answers are late or clients misbehave.
#include "platform/line_server.h"

#include <arpa/inet.h>
#include <cstring>
#include <gtest/gtest.h>
#include <memory>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>
#include <vector>

namespace {

class Connection {
public:
    explicit Connection(int port, const std::string& says) : socket_(socket(AF_INET, SOCK_STREAM, 0)) {
        sockaddr_in address = {};
        address.sin_family = AF_INET;
        address.sin_port = htons(u16(port));
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        EXPECT_EQ(connect(socket_, reinterpret_cast<sockaddr*>(&address), sizeof address), 0);
        EXPECT_EQ(send(socket_, says.data(), says.size(), MSG_NOSIGNAL), ssize_t(says.size()));
    }
    ~Connection() { close(socket_); }
    Connection(const Connection&) = delete;

    // Reads until the server closes the connection.
    std::string hear() {
        std::string all;
        char piece[65536];
        for (ssize_t got; (got = recv(socket_, piece, sizeof piece, 0)) > 0;) all.append(piece, size_t(got));
        return all;
    }

private:
    int socket_;
};

const char* answer_hello(const char* line) { return strcmp(line, "hello") == 0 ? "hello yourself\n" : nullptr; }

class LineServerTest : public testing::Test {
protected:
    void start(int answer_ms) {
        std::string error;
        for (port_ = 20000 + getpid() % 20000; !server_ && port_ < 60000; port_++)
            server_ = line_server_start({port_, "test", answer_hello, "too late\n", answer_ms}, &error);
        port_--;
        ASSERT_TRUE(server_) << error;
    }
    void TearDown() override {
        if (server_) line_server_stop(server_);
    }
    std::string take() {
        static char line[LINE_BYTES];
        while (!line_server_take(server_, line)) usleep(100);
        return line;
    }
    void answer(std::string text) { line_server_answer(server_, text); }

    LineServer* server_ = nullptr;
    int port_ = 0;
};
constexpr int NEVER = 1 << 30;

TEST_F(LineServerTest, EachClientGetsItsOwnAnswer) {
    start(NEVER);
    Connection first(port_, "one\r\n");
    EXPECT_EQ(take(), "one");
    Connection second(port_, "two\n");
    EXPECT_EQ(Connection(port_, "hello\n").hear(), "hello yourself\n"); // answered by the server itself
    answer("1");
    EXPECT_EQ(take(), "two");
    answer(std::string(10 << 20, '2'));
    EXPECT_EQ(first.hear(), "1");
    EXPECT_EQ(second.hear().size(), 10u << 20);
}

TEST_F(LineServerTest, ALateAnswerIsDiscarded) {
    start(200);
    char line[LINE_BYTES];
    std::unique_ptr<Connection> first;
    for (int tries = 0; !line_server_take(server_, line); tries++) { // on a slow machine, the connection may expire first
        if (tries % 100 == 0) first = std::make_unique<Connection>(port_, "one\n");
        usleep(1000);
    }
    EXPECT_EQ(first->hear(), "too late\n");
    Connection second(port_, "two\n");
    answer("1");
    EXPECT_EQ(second.hear(), "too late\n");
}

TEST_F(LineServerTest, SilentClientsAreDroppedForNewOnes) {
    start(NEVER);
    std::vector<std::unique_ptr<Connection>> silent;
    for (int i = 0; i < 40; i++) silent.push_back(std::make_unique<Connection>(port_, "no end"));
    EXPECT_EQ(Connection(port_, "hello\n").hear(), "hello yourself\n");
}

TEST_F(LineServerTest, ManyClientsAreServedInTurn) {
    start(NEVER);
    std::vector<std::unique_ptr<Connection>> crowd;
    for (int i = 0; i < 100; i++) crowd.push_back(std::make_unique<Connection>(port_, "hello\n"));
    for (auto& client : crowd) {
        EXPECT_EQ(client->hear(), "hello yourself\n");
        client.reset();
    }
}

TEST_F(LineServerTest, LongLinesAreCut) {
    start(NEVER);
    Connection client(port_, std::string(100000, 'x') + "\n");
    EXPECT_EQ(take(), std::string(LINE_BYTES - 1, 'x'));
    answer("long");
    EXPECT_EQ(client.hear(), "long");
}

TEST_F(LineServerTest, TheLastAnswerIsSentBeforeTheServerStops) {
    start(NEVER);
    Connection client(port_, "end\n");
    EXPECT_EQ(take(), "end");
    answer("good bye");
    line_server_stop(server_);
    server_ = nullptr;
    EXPECT_EQ(client.hear(), "good bye");
}

} // namespace
