// Where work runs. Three pools, for three kinds of work:
//
//   jobs()     may wait for anything. Grows on demand, at most 512 threads. Each call from JavaScript is a job.
//   compute()  never waits for I/O: encoding, parallel loops. One thread a core.
//   io()       system calls that may block on a device.
//
// Waiting goes down this list, never up. A job that needs something computed does it itself, on its own thread. Pools
// are made on first use and never destroyed, since their threads may still run while the process exits.
#pragma once

#include <cstddef>
#include <functional>
#include <memory>

#include "platform/base/error.h"

namespace tamber::platform {

// Something that can be run once. What it throws must not leave run().
class Runnable {
 public:
  virtual ~Runnable() = default;
  virtual void run() noexcept = 0;
  // False once whoever waited for it did it himself.
  virtual bool is_new() const { return true; }
};

class Pool {
 public:
  virtual ~Pool() = default;

  // Runs the work later on one of the pool's threads. False when no thread could be had at all and none exists: then
  // nobody will run it. Any thread may call this.
  virtual bool submit(std::shared_ptr<Runnable> work) = 0;
};

Pool& jobs();
Pool& compute();
Pool& io();

// How many threads the compute pool has: TAMBER_CPU_THREADS, or else the number of cores less those that
// TAMBER_IO_CORE_RESERVATION keeps free (none by default).
size_t compute_width();

// Starts work that nobody waits for. Only for calls from JavaScript: everything else belongs to a Task, whose owner
// ends it. Fails when the system gives no thread.
Result<> start_detached(Pool& pool, std::move_only_function<void()> work);

}  // namespace tamber::platform
