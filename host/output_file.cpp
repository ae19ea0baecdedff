/*
 * Writes an output so that a regular file appears or changes only once it is complete. Open
 * creates a part beside the destination, and Finish closes it and renames it into place; the
 * destructor removes a part that did not get that far. Standard output and whatever is not a
 * regular file are written directly, which an empty `part_` marks. `unfinished` and its mutex are
 * shared with the thread that removes the parts when a signal ends the program.
 */
#include "host/output_file.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <mutex>
#include <optional>
#include <set>
#include <thread>

namespace host {
namespace {

namespace fs = std::filesystem;

constexpr mode_t kNewFileMode = 0666;  // less the user's mask
constexpr mode_t kPermissionBits = 0777;

// The files that have a part on disk.
struct Unfinished {
  std::mutex mutex;  // guards `files`, and is held while a part is made, renamed or removed
  std::set<const OutputFile*> files;
};
Unfinished& unfinished = *new Unfinished;  // never destroyed: a signal may come during exit

// What is there now; nothing for a new file.
std::optional<struct stat> Examine(const std::string& path) {
  struct stat found;
  const int result = path == kStandardStream ? fstat(STDOUT_FILENO, &found) : stat(path.c_str(), &found);
  return result == 0 ? std::optional(found) : std::nullopt;
}

bool IsSameRegularFile(const std::optional<struct stat>& a, const std::optional<struct stat>& b) {
  return a && b && S_ISREG(a->st_mode) && a->st_dev == b->st_dev && a->st_ino == b->st_ino;
}

// Where `path` leads, even by a link to a file that is yet to be made. Empty if nowhere.
fs::path FollowLinks(fs::path path) {
  constexpr int kMaxLinks = 40;
  std::error_code error;
  for (int i = 0; i < kMaxLinks && fs::is_symlink(path, error); ++i) {
    // A relative target counts from the link's own directory: /a/x leading to b/c gives /a/b/c. An
    // absolute target replaces the path altogether.
    path = path.parent_path() / fs::read_symlink(path, error);
  }
  return fs::weakly_canonical(fs::absolute(path, error), error);
}

// The same directory keeps the rename within one file system, and the process number keeps two
// running programs apart: out.y4m becomes out.y4m.12.part in process 12.
std::string PartBeside(const fs::path& place) {
  constexpr size_t kMaxKept = 200;  // bytes: the whole name has to stay within the system's limit
  return place.parent_path() /
         (place.filename().string().substr(0, kMaxKept) + '.' + std::to_string(getpid()) + ".part");
}

}  // namespace

OutputFile::~OutputFile() {
  const std::lock_guard<std::mutex> lock(unfinished.mutex);
  // Finish takes a completed file out of the set, so nothing is removed then.
  if (unfinished.files.erase(this) > 0) unlink(part_.c_str());
}

Status OutputFile::Open(const std::string& path) {
  if (path == kStandardStream) return file_.Adopt(dup(STDOUT_FILENO), "standard output");

  const std::optional<struct stat> earlier = Examine(path);
  place_ = FollowLinks(path);
  if (place_.empty() || (earlier && !IsSameRegularFile(earlier, Examine(place_)))) {
    return file_.Adopt(open(path.c_str(), O_WRONLY | O_TRUNC), path);
  }
  // Renaming needs rights to the directory only, so without this a write-protected file would be
  // replaced.
  if (earlier && access(path.c_str(), W_OK) != 0) return SystemFailure("cannot open ", path);

  const std::string part = PartBeside(place_);
  const mode_t mode = earlier ? earlier->st_mode & kPermissionBits : kNewFileMode;
  // Held from before the part exists until it is listed; a signal in between would otherwise leave
  // it on disk.
  const std::lock_guard<std::mutex> lock(unfinished.mutex);
  if (Status status = file_.Adopt(open(part.c_str(), O_WRONLY | O_CREAT | O_EXCL, mode), path); !status.ok()) {
    return status;
  }
  // The user's mask has cut down the mode given to open; this restores the earlier file's
  // permissions in full.
  if (earlier) fchmod(file_.descriptor(), mode);
  part_ = part;
  unfinished.files.insert(this);
  return {};
}

Status OutputFile::Write(const void* bytes, size_t size) {
  iovec piece = {const_cast<void*>(bytes), size};
  return Write(&piece, 1);
}

Status OutputFile::Finish() {
  // Closing comes before the rename, because it can still report a failed write. After any failure
  // here the part stays listed, and the destructor removes it.
  if (Status status = file_.Close(); !status.ok() || part_.empty()) return status;

  const std::lock_guard<std::mutex> lock(unfinished.mutex);
  if (std::rename(part_.c_str(), place_.c_str()) != 0) return SystemFailure("cannot write to ", file_.name());
  part_.clear();
  unfinished.files.erase(this);
  return {};
}

std::string OutputFile::Fate() const {
  return file_.name() + (Examine(place_) ? " is left as it was" : " is not written");
}

Status OutputFile::Explain(const Status& failure) const {
  return part_.empty() ? failure : Failure(failure.message, "; ", Fate());
}

void OutputFile::RemovePartsOnSignals(const char* prefix) {
  sigset_t signals;
  sigemptyset(&signals);
  for (const int signal : {SIGHUP, SIGINT, SIGQUIT, SIGTERM}) {
    struct sigaction action;
    sigaction(signal, nullptr, &action);
    if (action.sa_handler != SIG_IGN) sigaddset(&signals, signal);  // as under nohup
  }
  // Threads inherit this mask, so the call has to come before others are started; one with these
  // signals unblocked could end the program before the parts are removed.
  pthread_sigmask(SIG_BLOCK, &signals, nullptr);

  std::thread([signals, prefix] {
    int signal = 0;
    sigwait(&signals, &signal);
    // Kept until the process ends, so that no part can be made or renamed after the clearing.
    const std::lock_guard<std::mutex> lock(unfinished.mutex);
    for (const OutputFile* file : unfinished.files) {
      unlink(file->part_.c_str());
      std::fprintf(stderr, "%s%sinterrupted; %s\n", isatty(STDERR_FILENO) ? "\n" : "", prefix, file->Fate().c_str());
    }
    // With the signal unblocked in this thread, raising it again ends the process by that signal,
    // which the caller can then see.
    pthread_sigmask(SIG_UNBLOCK, &signals, nullptr);
    std::raise(signal);
    std::_Exit(128 + signal);  // the first process of a container outlives its own signals
  }).detach();
}

bool WritesInto(const std::string& path, const File& other) {
  struct stat opened;
  return fstat(other.descriptor(), &opened) == 0 && IsSameRegularFile(Examine(path), opened);
}

bool WritesInto(const std::string& path, const std::string& other_output) {
  const std::optional<struct stat> found = Examine(path);
  // An existing file is compared by device and inode, which also finds hard links. For one yet to
  // be made, only the places the paths lead to can be compared.
  return found ? IsSameRegularFile(found, Examine(other_output)) : FollowLinks(path) == FollowLinks(other_output);
}

}  // namespace host
