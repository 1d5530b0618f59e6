// Thread pools. There are three, for three kinds of work:
//
//   jobs()     may wait for anything. At most 512 threads. Each call from JavaScript is a job.
//   compute()  never waits for I/O: encoding, parallel loops. One thread per core.
//   io()       system calls that may block on a device.
//
// Work may wait for work of its own pool and of those further down in this list, never of those above. Threads are
// started on demand, and end after some seconds without work, the last few after a minute. Each pool has one queue, so
// there is no work stealing. The pools are never destroyed, because their threads may still run when the process exits.
#pragma once

#include <cstddef>
#include <functional>
#include <memory>

#include "platform/base/error.h"

namespace tamber::platform {

// A piece of work for a pool.
class Runnable {
 public:
  virtual ~Runnable() = default;
  virtual void run() noexcept = 0;
  // False if another thread has started it in the meantime. The pool may drop it then.
  virtual bool is_new() const { return true; }
};

class Pool {
 public:
  virtual ~Pool() = default;

  // Runs the work later, on a thread of the pool. Returns false, and doesn't run it, if the pool has no thread and
  // can't start one. Thread-safe.
  virtual bool submit(std::shared_ptr<Runnable> work) = 0;
};

Pool& jobs();
Pool& compute();
Pool& io();

// The number of threads of the compute pool: TAMBER_CPU_THREADS, otherwise the number of cores without those that
// TAMBER_IO_CORE_RESERVATION reserves.
size_t compute_width();

// Fire and forget. Only for calls from JavaScript: everything else is a Task, whose owner can wait for it and cancel
// it. Fails if no thread can be started.
Result<> start_detached(Pool& pool, std::move_only_function<void()> work);

}  // namespace tamber::platform
