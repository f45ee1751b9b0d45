#include "signals.h"

#include <poll.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <chrono>
#include <csignal>
#include <cstdint>

#include "failure.h"

namespace {

using Clock = std::chrono::steady_clock;

std::atomic<bool> interrupted = false, answers = false;
Clock::time_point first_signal;
int wake_up = -1;  // an eventfd: it can be read once a signal has come. poll() ignores negative numbers

void interrupt(int signal) {
  // Programs like `timeout` send a signal twice: to this program, and to all of its group.
  constexpr auto kSameSignal = std::chrono::milliseconds(500);
  const int error = errno;
  if (!interrupted) {
    first_signal = Clock::now();
    interrupted = true;
    const uint64_t one = 1;
    [[maybe_unused]] ssize_t written = write(wake_up, &one, sizeof one);
    constexpr char kAnswer[] = "\nh264enc: the input has ended; finishing the stream\n";
    if (answers) written = write(STDERR_FILENO, kAnswer, sizeof kAnswer - 1);
  } else if (Clock::now() - first_signal > kSameSignal) {
    std::signal(signal, SIG_DFL);
    raise(signal);  // takes effect when this function returns
  }
  errno = error;
}

}  // namespace

void catch_signals() {
  wake_up = eventfd(0, EFD_CLOEXEC);
  if (wake_up < 0) throw Failure("the system has no more files");
  struct sigaction action = {};
  action.sa_handler = interrupt;
  action.sa_flags = SA_RESTART;  // a write goes on, while poll() returns all the same
  sigaddset(&action.sa_mask, SIGINT);
  sigaddset(&action.sa_mask, SIGTERM);
  sigaction(SIGINT, &action, nullptr);
  sigaction(SIGTERM, &action, nullptr);
}

bool is_interrupted() {
  return interrupted;
}

void answer_signals() {
  answers = true;
}

bool wait_for_input(int file) {
  pollfd files[] = {{file, POLLIN, 0}, {wake_up, POLLIN, 0}};
  while (poll(files, 2, -1) < 0 && errno == EINTR) {
  }
  return !interrupted;
}
