#include "confine/confine.h"

#include <cerrno>

#include <fcntl.h>
#include <linux/landlock.h>
#include <sched.h>
#include <seccomp.h>
#include <sys/prctl.h>
#include <sys/resource.h>
#include <sys/syscall.h>
#include <unistd.h>

namespace tolmo {

namespace {

// What a script engine uses while it runs.
constexpr int allowed[] = {
    // memory
    SCMP_SYS(brk), SCMP_SYS(madvise), SCMP_SYS(mmap), SCMP_SYS(mprotect), SCMP_SYS(mremap), SCMP_SYS(munmap),
    // time
    SCMP_SYS(clock_getres), SCMP_SYS(clock_gettime), SCMP_SYS(clock_nanosleep), SCMP_SYS(gettimeofday),
    SCMP_SYS(nanosleep),
    // threads
    SCMP_SYS(exit), SCMP_SYS(exit_group), SCMP_SYS(futex), SCMP_SYS(getpid), SCMP_SYS(gettid),
    SCMP_SYS(membarrier), SCMP_SYS(prctl), SCMP_SYS(restart_syscall), SCMP_SYS(rseq), SCMP_SYS(rt_sigaction),
    SCMP_SYS(rt_sigprocmask), SCMP_SYS(rt_sigreturn), SCMP_SYS(rt_sigsuspend), SCMP_SYS(sched_getaffinity),
    SCMP_SYS(sched_getparam), SCMP_SYS(sched_getscheduler), SCMP_SYS(sched_setscheduler),
    SCMP_SYS(sched_yield), SCMP_SYS(set_robust_list), SCMP_SYS(sigaltstack),
    // the answer, and how much memory there is
    SCMP_SYS(close), SCMP_SYS(getrandom), SCMP_SYS(getrusage), SCMP_SYS(lseek), SCMP_SYS(newfstatat),
    SCMP_SYS(pread64), SCMP_SYS(read), SCMP_SYS(sysinfo), SCMP_SYS(write)};

constexpr int to_read_files[] = {SCMP_SYS(access),     SCMP_SYS(faccessat), SCMP_SYS(fcntl),
                                 SCMP_SYS(fstat),      SCMP_SYS(fstatfs),   SCMP_SYS(getcwd),
                                 SCMP_SYS(getdents64), SCMP_SYS(openat),    SCMP_SYS(readlink),
                                 SCMP_SYS(readlinkat), SCMP_SYS(stat),      SCMP_SYS(statfs)};

// From here on this thread, and those that it starts, can open nothing else.
bool restrict_files(std::span<char const* const> readable_folders) {
    constexpr auto reading = LANDLOCK_ACCESS_FS_READ_FILE | LANDLOCK_ACCESS_FS_READ_DIR;
    constexpr landlock_ruleset_attr all{.handled_access_fs = (LANDLOCK_ACCESS_FS_MAKE_SYM << 1) - 1};
    auto const rules =
        static_cast<int>(syscall(SYS_landlock_create_ruleset, &all, sizeof all.handled_access_fs, 0));
    if (rules < 0) return false;
    for (auto const* folder : readable_folders) {
        landlock_path_beneath_attr const rule{.allowed_access = reading,
                                              .parent_fd = open(folder, O_PATH | O_CLOEXEC)};
        if (rule.parent_fd < 0) continue;
        syscall(SYS_landlock_add_rule, rules, LANDLOCK_RULE_PATH_BENEATH, &rule, 0);
        close(rule.parent_fd);
    }
    bool const done =
        prctl(PR_SET_NO_NEW_PRIVS, 1, 0, 0, 0) == 0 && syscall(SYS_landlock_restrict_self, rules, 0) == 0;
    close(rules);
    return done;
}

}  // namespace

bool confine(std::span<char const* const> readable_folders) {
    constexpr rlimit none{0, 0};
    setrlimit(RLIMIT_CORE, &none);  // a core file would hold the user's passwords
    bool const may_read = !readable_folders.empty() && restrict_files(readable_folders);

    // Every other system call fails with ENOSYS, for which the libraries have fallbacks. In particular they
    // then start threads with clone, whose flags can be checked, instead of clone3.
    auto* filter = seccomp_init(SCMP_ACT_ERRNO(ENOSYS));
    if (!filter) return false;
    auto ok = seccomp_attr_set(filter, SCMP_FLTATR_CTL_TSYNC, 1) == 0;
    for (auto call : allowed) ok &= seccomp_rule_add(filter, SCMP_ACT_ALLOW, call, 0) == 0;
    if (may_read)
        for (auto call : to_read_files) ok &= seccomp_rule_add(filter, SCMP_ACT_ALLOW, call, 0) == 0;
    // New threads but no new processes, and signals only to this process.
    ok &= seccomp_rule_add(filter, SCMP_ACT_ALLOW, SCMP_SYS(clone), 1,
                           SCMP_A0(SCMP_CMP_MASKED_EQ, CLONE_THREAD, CLONE_THREAD)) == 0;
    ok &= seccomp_rule_add(filter, SCMP_ACT_ALLOW, SCMP_SYS(tgkill), 1,
                           SCMP_A0(SCMP_CMP_EQ, static_cast<scmp_datum_t>(getpid()))) == 0;
    ok = ok && seccomp_load(filter) == 0;
    seccomp_release(filter);
    return ok;
}

}  // namespace tolmo
