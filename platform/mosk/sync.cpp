// Mutexes, conditions, semaphores and futexes, over those of Linux.
#include <linux/futex.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <cerrno>

#include "mosk.h"
#include "platform_test.h"

// Each function here first reports its own name to platform_enter. Those that return an int hand
// back a forced value at once and leave the native object alone; the void ones drop the answer and
// go on.
void mosk_mutex_init(mosk_mutex_t* mutex) {
  platform_enter(__func__);
  pthread_mutex_init(&mutex->native, nullptr);
}

void mosk_mutex_destroy(mosk_mutex_t* mutex) {
  platform_enter(__func__);
  pthread_mutex_destroy(&mutex->native);
}

int mosk_mutex_lock(mosk_mutex_t* mutex) {
  if (auto forced = platform_enter(__func__)) return *forced;
  return pthread_mutex_lock(&mutex->native);
}

int mosk_mutex_try_lock(mosk_mutex_t* mutex) {
  if (auto forced = platform_enter(__func__)) return *forced;
  return pthread_mutex_trylock(&mutex->native);
}

int mosk_mutex_unlock(mosk_mutex_t* mutex) {
  if (auto forced = platform_enter(__func__)) return *forced;
  return pthread_mutex_unlock(&mutex->native);
}

void mosk_cond_init(mosk_cond_t* cond) {
  platform_enter(__func__);
  pthread_cond_init(&cond->native, nullptr);
}

void mosk_cond_destroy(mosk_cond_t* cond) {
  platform_enter(__func__);
  pthread_cond_destroy(&cond->native);
}

// The caller must hold the mutex: it is released while waiting and held again on return. POSIX
// allows a wakeup without a broadcast, so test the condition in a loop.
void mosk_cond_wait(mosk_cond_t* cond, mosk_mutex_t* held_mutex) {
  platform_enter(__func__);
  pthread_cond_wait(&cond->native, &held_mutex->native);
}

void mosk_cond_broadcast(mosk_cond_t* cond) {
  platform_enter(__func__);
  pthread_cond_broadcast(&cond->native);
}

void mosk_sem_init_val(mosk_sem_t* sem, uint32_t count) {
  platform_enter(__func__);
  sem_init(&sem->native, /*pshared=*/0, count);
}

void mosk_sem_destroy(mosk_sem_t* sem) {
  platform_enter(__func__);
  sem_destroy(&sem->native);
}

// Gives -1 with the reason in errno, EAGAIN at a count of zero, whereas mosk_sem_down returns the
// error number itself.
int mosk_sem_try_down(mosk_sem_t* sem) {
  if (auto forced = platform_enter(__func__)) return *forced;
  return sem_trywait(&sem->native);
}

int mosk_sem_down(mosk_sem_t* sem) {
  if (auto forced = platform_enter(__func__)) return *forced;
  // A signal handler can interrupt the wait without a unit being taken, so EINTR means wait again.
  while (sem_wait(&sem->native) != 0) {
    if (errno != EINTR) return errno;
  }
  return 0;
}

int mosk_sem_add(mosk_sem_t* sem, uint32_t units) {
  if (auto forced = platform_enter(__func__)) return *forced;
  // Posts one unit at a time. If a post fails, the units before it stay added.
  for (uint32_t i = 0; i < units; ++i) {
    if (sem_post(&sem->native) != 0) return errno;
  }
  return 0;
}

int mosk_futex_wait(void* word, int expected) {
  if (auto forced = platform_enter(__func__)) return *forced;
  // The kernel compares and falls asleep in one step, so a wake after the word has changed is not
  // lost. The null timeout sets no limit.
  return static_cast<int>(syscall(SYS_futex, word, FUTEX_WAIT_PRIVATE, expected, nullptr, nullptr, 0));
}

int mosk_futex_wake(void* word, int count) {
  if (auto forced = platform_enter(__func__)) return *forced;
  return static_cast<int>(syscall(SYS_futex, word, FUTEX_WAKE_PRIVATE, count, nullptr, nullptr, 0));
}
