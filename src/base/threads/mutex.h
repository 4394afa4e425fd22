// Mutexes whose use the compiler can check. Mark each member with the mutex that guards it
// (`GUARDED_BY`) and each function with the locks it needs (`REQUIRES`); `make lint` runs clang's
// thread-safety analysis over them. The analysis does not follow a lock into a lambda, so wait on a
// `CondVar` in a plain `while` loop.

#pragma once

#include <chrono>
#include <condition_variable>
#include <mutex>

#include <pthread.h>

#ifdef __clang__
#define THREAD_ANNOTATION(x) __attribute__((x))
#else
#define THREAD_ANNOTATION(x)
#endif

// The headers of grpc++ define these four, too, with the same meaning.
#ifndef GUARDED_BY
#define GUARDED_BY(mutex) THREAD_ANNOTATION(guarded_by(mutex))
#define PT_GUARDED_BY(mutex) THREAD_ANNOTATION(pt_guarded_by(mutex))
#define ACQUIRED_BEFORE(...) THREAD_ANNOTATION(acquired_before(__VA_ARGS__))
#define ACQUIRED_AFTER(...) THREAD_ANNOTATION(acquired_after(__VA_ARGS__))
#endif

#define REQUIRES(...) THREAD_ANNOTATION(requires_capability(__VA_ARGS__))
#define REQUIRES_SHARED(...) THREAD_ANNOTATION(requires_shared_capability(__VA_ARGS__))
#define EXCLUDES(...) THREAD_ANNOTATION(locks_excluded(__VA_ARGS__))
#define ACQUIRES(...) THREAD_ANNOTATION(acquire_capability(__VA_ARGS__))
#define ACQUIRES_SHARED(...) THREAD_ANNOTATION(acquire_shared_capability(__VA_ARGS__))
#define RELEASES(...) THREAD_ANNOTATION(release_capability(__VA_ARGS__))
#define RELEASES_SHARED(...) THREAD_ANNOTATION(release_shared_capability(__VA_ARGS__))

namespace kelbrant {

class THREAD_ANNOTATION(capability("mutex")) Mutex {
 public:
  void lock() ACQUIRES() { mutex_.lock(); }
  bool try_lock() THREAD_ANNOTATION(try_acquire_capability(true)) { return mutex_.try_lock(); }
  void unlock() RELEASES() { mutex_.unlock(); }

  // Tells the analysis that the lock is held, as in a lambda that is only called under the lock.
  void assume_held() const THREAD_ANNOTATION(assert_capability()) {}

 private:
  friend class CondVar;
  std::mutex mutex_;
};

// Waiting writers go before new readers, so that readers cannot starve them. Hence a reader that
// locks a second time can deadlock with a writer that waits in between.
class THREAD_ANNOTATION(capability("mutex")) SharedMutex {
 public:
  SharedMutex() {
    pthread_rwlockattr_t attributes;
    pthread_rwlockattr_init(&attributes);
    pthread_rwlockattr_setkind_np(&attributes, PTHREAD_RWLOCK_PREFER_WRITER_NONRECURSIVE_NP);
    pthread_rwlock_init(&lock_, &attributes);
    pthread_rwlockattr_destroy(&attributes);
  }
  ~SharedMutex() { pthread_rwlock_destroy(&lock_); }
  SharedMutex(const SharedMutex&) = delete;
  SharedMutex& operator=(const SharedMutex&) = delete;

  void lock() ACQUIRES() { pthread_rwlock_wrlock(&lock_); }
  void unlock() RELEASES() { pthread_rwlock_unlock(&lock_); }
  void lock_shared() ACQUIRES_SHARED() { pthread_rwlock_rdlock(&lock_); }
  void unlock_shared() RELEASES_SHARED() { pthread_rwlock_unlock(&lock_); }

 private:
  pthread_rwlock_t lock_;
};

// Holds a `Mutex` for a scope.
class THREAD_ANNOTATION(scoped_lockable) MutexLock {
 public:
  explicit MutexLock(Mutex& mutex) ACQUIRES(mutex) : mutex_(mutex) { mutex_.lock(); }
  ~MutexLock() RELEASES() { mutex_.unlock(); }
  MutexLock(const MutexLock&) = delete;
  MutexLock& operator=(const MutexLock&) = delete;

 private:
  Mutex& mutex_;
};

// Unlocks a held `Mutex` for a scope, such as a wait for the disk.
class THREAD_ANNOTATION(scoped_lockable) MutexUnlock {
 public:
  explicit MutexUnlock(Mutex& mutex) RELEASES(mutex) : mutex_(mutex) { mutex_.unlock(); }
  ~MutexUnlock() RELEASES() { mutex_.lock(); }
  MutexUnlock(const MutexUnlock&) = delete;
  MutexUnlock& operator=(const MutexUnlock&) = delete;

 private:
  Mutex& mutex_;
};

// Holds a `SharedMutex` exclusively for a scope.
class THREAD_ANNOTATION(scoped_lockable) WriteLock {
 public:
  explicit WriteLock(SharedMutex& mutex) ACQUIRES(mutex) : mutex_(mutex) { mutex_.lock(); }
  ~WriteLock() RELEASES() { mutex_.unlock(); }
  WriteLock(const WriteLock&) = delete;
  WriteLock& operator=(const WriteLock&) = delete;

 private:
  SharedMutex& mutex_;
};

// Unlocks a `SharedMutex` that is held exclusively, for a scope.
class THREAD_ANNOTATION(scoped_lockable) WriteUnlock {
 public:
  explicit WriteUnlock(SharedMutex& mutex) RELEASES(mutex) : mutex_(mutex) { mutex_.unlock(); }
  ~WriteUnlock() RELEASES() { mutex_.lock(); }
  WriteUnlock(const WriteUnlock&) = delete;
  WriteUnlock& operator=(const WriteUnlock&) = delete;

 private:
  SharedMutex& mutex_;
};

// Holds a `SharedMutex` together with other readers for a scope.
class THREAD_ANNOTATION(scoped_lockable) ReadLock {
 public:
  explicit ReadLock(SharedMutex& mutex) ACQUIRES_SHARED(mutex) : mutex_(mutex) {
    mutex_.lock_shared();
  }
  ~ReadLock() RELEASES() { mutex_.unlock_shared(); }
  ReadLock(const ReadLock&) = delete;
  ReadLock& operator=(const ReadLock&) = delete;

 private:
  SharedMutex& mutex_;
};

// Unlocks a `SharedMutex` that is held together with other readers, for a scope.
class THREAD_ANNOTATION(scoped_lockable) ReadUnlock {
 public:
  explicit ReadUnlock(SharedMutex& mutex) RELEASES_SHARED(mutex) : mutex_(mutex) {
    mutex_.unlock_shared();
  }
  ~ReadUnlock() RELEASES() { mutex_.lock_shared(); }
  ReadUnlock(const ReadUnlock&) = delete;
  ReadUnlock& operator=(const ReadUnlock&) = delete;

 private:
  SharedMutex& mutex_;
};

// Waits may end without a notification (spurious wakeups), so check the condition in a loop.
class CondVar {
 public:
  void wait(Mutex& mutex) REQUIRES(mutex) {
    std::unique_lock lock(mutex.mutex_, std::adopt_lock);
    condition_.wait(lock);
    lock.release();
  }

  // False once the deadline has passed.
  bool wait_until(Mutex& mutex, std::chrono::steady_clock::time_point deadline) REQUIRES(mutex) {
    std::unique_lock lock(mutex.mutex_, std::adopt_lock);
    const std::cv_status status = condition_.wait_until(lock, deadline);
    lock.release();
    return status == std::cv_status::no_timeout;
  }

  bool wait_for(Mutex& mutex, std::chrono::nanoseconds timeout) REQUIRES(mutex) {
    return wait_until(mutex, std::chrono::steady_clock::now() + timeout);
  }

  void notify_one() { condition_.notify_one(); }
  void notify_all() { condition_.notify_all(); }

 private:
  std::condition_variable condition_;
};

}  // namespace kelbrant
