// A thread that waits for sockets, for timers and for other threads. Whatever belongs to a loop is
// touched by that thread alone and needs no lock. This is all that the port sees of Asio.

#pragma once

#include <chrono>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <utility>

#include "base/files/file.h"
#include "edge/runtime/socket.h"

namespace kelbrant::edge {

using Instant = std::chrono::steady_clock::time_point;

inline Instant now() { return std::chrono::steady_clock::now(); }

// An object on a loop whose `act` runs after it was woken, but never inside other work. So it need
// not be reentrant, and all that one read from a socket causes is done in batches.
class Actor : public std::enable_shared_from_this<Actor> {
 public:
  virtual ~Actor() = default;
  virtual void act() = 0;
};

class EventLoop {
  class Core;

 public:
  // Wakes actors for those who may outlive the loop: then it does nothing.
  class Waker {
   public:
    void wake(std::shared_ptr<Actor> actor) const;

   private:
    friend class EventLoop;
    explicit Waker(std::shared_ptr<Core> core) : core_(std::move(core)) {}

    std::shared_ptr<Core> core_;
  };

  explicit EventLoop(std::string thread_name);
  ~EventLoop();

  Waker waker() const { return Waker(core_); }

  // These three may be used from any thread. Actors act in the order in which they were woken.
  void wake(std::shared_ptr<Actor> actor);
  void post(std::move_only_function<void()> work);
  static bool on_any_loop();

  // For other threads: returns when the work, and the actors that it wakes, have run.
  void run_and_wait(std::move_only_function<void()> work);

 private:
  friend class Timer;
  friend class SocketWatch;

  const std::shared_ptr<Core> core_;
};

// Calls back on its loop. It is used there, and may be destroyed elsewhere if it is not set.
class Timer {
 public:
  Timer(EventLoop& loop, std::function<void()> on_time)
      : loop_(loop), on_time_(std::move(on_time)) {}
  Timer(const Timer&) = delete;
  ~Timer() { clear(); }

  // Replaces the time set before.
  void set(Instant time);
  void clear();
  bool is_set() const { return entry_.has_value(); }

 private:
  friend class EventLoop::Core;
  using Schedule = std::multimap<Instant, Timer*>;

  EventLoop& loop_;
  std::function<void()> on_time_;
  std::optional<Schedule::iterator> entry_;
};

// A socket on a loop. Each wait calls back once, unless the watch is destroyed first.
class SocketWatch {
 public:
  enum class Event { kReadable, kWritable };

  // The socket must outlive the watch.
  static IoResult<std::unique_ptr<SocketWatch>> create(EventLoop& loop, const Socket& socket,
                                                       std::function<void(Event)> on_event);
  ~SocketWatch();

  // Does nothing if this event is already awaited.
  void await(Event event);
  bool awaits(Event event) const;

 private:
  struct State;
  explicit SocketWatch(std::shared_ptr<State> state) : state_(std::move(state)) {}

  std::shared_ptr<State> state_;
};

}  // namespace kelbrant::edge
