#include "platform/priority_inheritance.h"

#include <pthread.h>

void platform::InheritPriority(std::recursive_mutex& lock)
{
    pthread_mutexattr_t attributes;
    pthread_mutexattr_init(&attributes);
    pthread_mutexattr_settype(&attributes, PTHREAD_MUTEX_RECURSIVE);
    pthread_mutexattr_setprotocol(&attributes, PTHREAD_PRIO_INHERIT);
    pthread_mutex_destroy(lock.native_handle());
    pthread_mutex_init(lock.native_handle(), &attributes);
    pthread_mutexattr_destroy(&attributes);
}
