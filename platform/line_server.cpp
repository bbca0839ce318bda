#include "platform/line_server.h"

#include "platform/clock.h"
#include "platform/threads.h"
#include <algorithm>
#include <arpa/inet.h>
#include <atomic>
#include <cerrno>
#include <cstring>
#include <mutex>
#include <netinet/in.h>
#include <poll.h>
#include <sys/eventfd.h>
#include <sys/socket.h>
#include <unistd.h>

namespace {

enum { MOST_CLIENTS = 16, IDLE_MS = 200, SILENT_MS = 1000, SEND_MS = 15000, LEAVE_MS = 1000, STOP_MS = 2000 };

enum class Stage {
    reading, // receives the client's line
    waiting, // waits until earlier clients have got their answers
    asking,  // waits for the answer; one client at a time
    sending, // sends the answer to the client
    // Waits until the client closes the connection. Closing first, while it still sends, could lose the end of the answer.
    leaving,
    gone
};

struct Client {
    Stage stage = Stage::gone;
    int socket = -1;
    u64 since = 0;   // time at which the current stage began
    size_t used = 0; // bytes received of the line, or sent of the answer
    char line[LINE_BYTES];
    std::string answer;
};

u64 ms_since(u64 moment) { return (monotonic_ns() - moment) / 1000000; }

} // namespace

struct LineServer {
    // --- The server's thread ---
    LineServerOptions options;
    std::thread thread;
    int listener = -1;
    Client clients[MOST_CLIENTS];

    // --- Both threads ---
    int wake = -1; // event descriptor that wakes the server's thread
    std::atomic<bool> running = true;
    std::atomic<bool> waits = false; // set while `question` hasn't been taken yet
    std::mutex mutex;
    char question[LINE_BYTES];
    u64 number = 0, taken = 0; // numbers of the latest question, and of the one that is being answered
    bool has_answer = false;   // set if `answer` is ready to be sent
    std::string answer;
};

static Client* longest_in(LineServer& s, Stage stage) {
    Client* found = nullptr;
    for (Client& client : s.clients)
        if (client.stage == stage && (!found || client.since < found->since)) found = &client;
    return found;
}

static void enter(Client& client, Stage stage) {
    client.stage = stage;
    client.since = monotonic_ns();
}

static void drop(Client& client) {
    close(client.socket);
    client.socket = -1;
    client.stage = Stage::gone;
}

// --- One client ---

static void send_answer(Client& client) {
    const size_t left = client.answer.size() - client.used;
    const ssize_t sent = left ? send(client.socket, client.answer.data() + client.used, left, MSG_NOSIGNAL) : 0;
    if (sent < 0 && errno != EAGAIN && errno != EINTR) return drop(client);
    client.used += size_t(std::max<ssize_t>(sent, 0));
    if (client.used < client.answer.size()) return;
    shutdown(client.socket, SHUT_WR);
    enter(client, Stage::leaving);
}

// Begins to send client.answer.
static void begin_answer(Client& client) {
    client.used = 0;
    enter(client, Stage::sending);
    send_answer(client);
}

static void take_line(LineServer& s, Client& client, char* end) {
    if (end > client.line && end[-1] == '\r') end--;
    *end = 0;
    const char* at_once = s.options.answer_at_once(client.line);
    if (!at_once) return enter(client, Stage::waiting);
    client.answer = at_once;
    begin_answer(client);
}

static void read_line(LineServer& s, Client& client) {
    char* from = client.line + client.used;
    const ssize_t got = recv(client.socket, from, LINE_BYTES - 1 - client.used, 0);
    if (got < 0 && (errno == EAGAIN || errno == EINTR)) return;
    if (got <= 0) return drop(client);
    client.used += size_t(got);
    char* end = static_cast<char*>(memchr(from, '\n', size_t(got)));
    if (!end && client.used == LINE_BYTES - 1) end = client.line + client.used;
    if (end) take_line(s, client, end);
}

static void drain_input(Client& client) {
    char nothing[4096];
    const ssize_t got = recv(client.socket, nothing, sizeof nothing, 0);
    if (got == 0 || (got < 0 && errno != EAGAIN && errno != EINTR)) drop(client);
}

static void attend(LineServer& s, Client& client) {
    switch (client.stage) {
    case Stage::reading: return read_line(s, client);
    case Stage::sending: return send_answer(client);
    case Stage::leaving: return drain_input(client);
    default: return;
    }
}

// --- Questions and answers ---

static void ask(LineServer& s, Client& client) {
    enter(client, Stage::asking);
    const std::lock_guard lock(s.mutex);
    strcpy(s.question, client.line);
    s.number++;
    s.has_answer = false;
    s.waits = true;
}

static void collect_answer(LineServer& s, Client& client) {
    const bool late = ms_since(client.since) >= u64(s.options.answer_ms);
    {
        const std::lock_guard lock(s.mutex);
        if (s.has_answer) {
            client.answer.swap(s.answer);
        } else if (late) {
            client.answer = s.options.late_answer;
            s.number++; // if an answer still comes, it will be ignored
            s.waits = false;
        } else {
            return;
        }
        s.has_answer = false;
    }
    begin_answer(client);
}

// --- The thread ---

// Returns a free slot, or that of the client that has been silent longest. Returns null if there is neither; new clients then
// wait in the listener's queue.
static Client* find_seat(LineServer& s) {
    if (Client* free = longest_in(s, Stage::gone)) return free;
    Client* silent = longest_in(s, Stage::reading);
    return silent && ms_since(silent->since) > SILENT_MS ? silent : nullptr;
}

static void accept_client(LineServer& s) {
    Client* client = find_seat(s);
    if (!client) return;
    const int socket = accept4(s.listener, nullptr, nullptr, SOCK_CLOEXEC | SOCK_NONBLOCK);
    if (socket < 0) return;
    if (client->stage != Stage::gone) drop(*client);
    client->socket = socket;
    client->used = 0;
    enter(*client, Stage::reading);
}

static void wait_for_something(LineServer& s) {
    pollfd watched[2 + MOST_CLIENTS] = {{s.wake, POLLIN, 0}, {find_seat(s) ? s.listener : -1, POLLIN, 0}};
    for (int i = 0; i < MOST_CLIENTS; i++) {
        const Stage stage = s.clients[i].stage;
        const bool idle = stage == Stage::gone || stage == Stage::waiting || stage == Stage::asking;
        watched[2 + i] = {idle ? -1 : s.clients[i].socket, stage == Stage::sending ? short(POLLOUT) : short(POLLIN), 0};
    }
    if (poll(watched, 2 + MOST_CLIENTS, IDLE_MS) <= 0) return;
    eventfd_t rings;
    if (watched[0].revents) eventfd_read(s.wake, &rings);
    for (int i = 0; i < MOST_CLIENTS; i++)
        if (watched[2 + i].revents) attend(s, s.clients[i]);
    if (watched[1].revents) accept_client(s);
}

static void drop_the_slow(LineServer& s) {
    for (Client& client : s.clients) {
        if (client.stage == Stage::sending && ms_since(client.since) > SEND_MS) drop(client);
        if (client.stage == Stage::leaving && ms_since(client.since) > LEAVE_MS) drop(client);
    }
}

static void turn(LineServer& s) {
    wait_for_something(s);
    drop_the_slow(s);
    if (Client* client = longest_in(s, Stage::asking)) collect_answer(s, *client);
    if (longest_in(s, Stage::asking)) return;
    if (Client* client = longest_in(s, Stage::waiting)) ask(s, *client);
}

static void serve(LineServer& s) {
    while (s.running) turn(s);
    if (Client* client = longest_in(s, Stage::asking)) collect_answer(s, *client);
    const u64 stopped = monotonic_ns();
    while (longest_in(s, Stage::sending) && ms_since(stopped) < STOP_MS) turn(s);
    for (Client& client : s.clients)
        if (client.stage != Stage::gone) drop(client);
}

// --- Start and end ---

static bool listen_on(LineServer& s, int port) {
    const int on = 1;
    sockaddr_in address = {};
    address.sin_family = AF_INET;
    address.sin_port = htons(u16(port));
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    s.listener = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0);
    return s.listener >= 0 && setsockopt(s.listener, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on) == 0 &&
           bind(s.listener, reinterpret_cast<sockaddr*>(&address), sizeof address) == 0 && listen(s.listener, SOMAXCONN) == 0;
}

static void close_all(LineServer* s) {
    if (s->listener >= 0) close(s->listener);
    if (s->wake >= 0) close(s->wake);
    delete s;
}

LineServer* line_server_start(const LineServerOptions& options, std::string* error) {
    LineServer* s = new LineServer;
    s->options = options;
    s->wake = eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK);
    if (s->wake < 0 || !listen_on(*s, options.port)) {
        *error = strerror(errno);
        close_all(s);
        return nullptr;
    }
    if (!start_thread(s->thread, [s] { serve(*s); })) {
        *error = "can't start a thread for it";
        close_all(s);
        return nullptr;
    }
    pthread_setname_np(s->thread.native_handle(), options.thread_name);
    return s;
}

void line_server_stop(LineServer* s) {
    s->running = false;
    eventfd_write(s->wake, 1);
    s->thread.join();
    close_all(s);
}

// --- The other side ---

bool line_server_take(LineServer* s, char (&line)[LINE_BYTES]) {
    if (!s->waits.load(std::memory_order_relaxed)) return false;
    const std::lock_guard lock(s->mutex);
    if (!s->waits) return false;
    strcpy(line, s->question);
    s->taken = s->number;
    s->waits = false;
    return true;
}

void line_server_answer(LineServer* s, std::string& text) {
    {
        const std::lock_guard lock(s->mutex);
        if (s->taken != s->number) return; // too late: the client has got `late_answer`
        s->answer.swap(text);
        s->has_answer = true;
    }
    eventfd_write(s->wake, 1);
}
