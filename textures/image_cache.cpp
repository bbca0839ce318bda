#include "textures/image_cache.h"

#include "common/log.h"
#include "platform/files.h"
#include "platform/threads.h"

#include <algorithm>
#include <fstream>
#include <map>
#include <xxhash.h>

static SharedImage load(const std::string& path, u64 budget) {
    auto image = std::make_shared<TextureImage>();
    std::string error;
    if (texture_image_load(path, budget, image.get(), &error)) return image;
    log_warn("texture pack: can't show %s: %s", path.c_str(), error.c_str());
    return nullptr;
}

// Reads a picture's size. The size is usually near the start of the file, so pictures that don't fit needn't be read
// completely.
static bool read_size(const std::string& path, TextureImage* size) {
    constexpr size_t BEGINNING = 64 << 10;
    std::vector<u8> file(BEGINNING);
    std::ifstream in(path, std::ios::binary);
    in.read(reinterpret_cast<char*>(file.data()), BEGINNING);
    if (texture_image_probe(file.data(), size_t(in.gcount()), TEXTURE_BYTES_MAX, size, nullptr)) return true;
    return read_file(path, file, TEXTURE_BYTES_MAX) == FileRead::ok &&
           texture_image_probe(file.data(), file.size(), TEXTURE_BYTES_MAX, size, nullptr);
}

u32 texture_preload_run(size_t count, u32 threads, const std::function<void(size_t)>& work) {
    std::atomic<u32> errors = 0;
    share_work(count, std::min(threads, std::thread::hardware_concurrency()), [&](size_t i) {
        try {
            work(i);
        } catch (...) {
            errors++;
        }
    });
    return errors;
}

ImageCache::~ImageCache() {
    {
        std::lock_guard lock(mutex_);
        stop_ = true;
    }
    wake_.notify_all();
    if (worker_.joinable()) worker_.join();
}

// Evicts the least recently used picture. Returns false if none can be evicted.
bool ImageCache::evict_one(bool also_failed) {
    auto oldest = items_.end();
    for (auto at = items_.begin(); at != items_.end(); ++at) {
        const Item& item = at->second;
        const bool may_go = !item.pinned && (item.state == READY || (also_failed && item.state == FAILED));
        if (may_go && (oldest == items_.end() || item.last_use < oldest->second.last_use)) oldest = at;
    }
    if (oldest == items_.end()) return false;
    evictions_ += oldest->second.state == READY;
    used_ -= oldest->second.bytes();
    items_.erase(oldest);
    return true;
}

bool ImageCache::make_room(u64 incoming) {
    while (used_ + incoming > budget_)
        if (!evict_one(false)) return false;
    return true;
}

int ImageCache::request(u64 key, const std::string& path) {
    constexpr size_t QUEUE_MAX = 32, ITEMS_MAX = 512;
    std::unique_lock lock(mutex_);
    if (const auto known = items_.find(key); known != items_.end()) {
        known->second.last_use = ++clock_;
        return known->second.state == READY ? 1 : known->second.state == FAILED ? -1 : 0;
    }
    if (!budget_) return -1;
    if (queue_.size() >= QUEUE_MAX) return 0;
    if (items_.size() - pinned_ >= ITEMS_MAX && !evict_one(true)) return 0;
    Item& item = items_[key];
    item.path = path;
    item.last_use = ++clock_;
    queue_.push_back(key);
    wake_.notify_one();
    if (worker_.joinable() || start_thread(worker_, [this] { run(); })) return 0;
    decode_next(lock);
    return item.state == READY ? 1 : -1;
}

SharedImage ImageCache::acquire(u64 key) {
    std::lock_guard lock(mutex_);
    const auto known = items_.find(key);
    if (known == items_.end() || known->second.state != READY) return nullptr;
    known->second.last_use = ++clock_;
    return known->second.image;
}

void ImageCache::set_budget(u64 bytes) {
    std::lock_guard lock(mutex_);
    budget_ = bytes;
    make_room(0);
}

ImageCache::Info ImageCache::info() {
    std::lock_guard lock(mutex_);
    return {images_, evictions_, used_ + pinned_bytes_};
}

void ImageCache::run() {
    thread_to_background();
    std::unique_lock lock(mutex_);
    for (;;) {
        wake_.wait(lock, [&] { return stop_ || !queue_.empty(); });
        if (stop_) return;
        decode_next(lock);
    }
}

void ImageCache::decode_next(std::unique_lock<std::mutex>& lock) {
    const u64 key = queue_.front();
    queue_.pop_front();
    const auto asked = items_.find(key);
    if (asked == items_.end() || asked->second.state != QUEUED) return;
    asked->second.state = DECODING;
    const std::string path = asked->second.path;
    const u64 budget = budget_;
    lock.unlock();
    SharedImage image = load(path, budget);
    lock.lock();
    const auto item = items_.find(key);
    if (item == items_.end()) return;
    const bool fits = image && make_room(image->pixels.size());
    item->second.state = fits ? READY : FAILED;
    if (!fits) return;
    item->second.image = image;
    item->second.last_use = ++clock_;
    used_ += image->pixels.size();
    images_++;
}

void ImageCache::keep(const Picture& picture, const SharedImage& image) {
    std::lock_guard lock(mutex_);
    Item& item = items_[picture.key];
    if (item.state == READY) used_ -= item.bytes(); // the picture was requested in the meantime
    if (item.state == DECODING) return;
    pinned_bytes_ += image->pixels.size();
    item = {READY, picture.path, image, ++clock_, true};
    pinned_++;
    images_++;
}

u64 ImageCache::picture_of(u64 key) {
    std::lock_guard lock(mutex_);
    const auto copy = copies_.find(key);
    if (copy == copies_.end()) return key;
    // The copy may have been decoded before it was recognized as one.
    const auto own = items_.find(key);
    return own != items_.end() && own->second.state == READY ? key : copy->second;
}

// Returns the pictures without those that are copies of others. Only reads files that have the same texture and size as another
// one.
std::vector<ImageCache::Picture> ImageCache::without_copies(std::vector<Picture> pictures, u32 threads,
                                                            const BackgroundJob::StillWanted& goes_on) {
    std::map<std::pair<u64, i64>, std::vector<const Picture*>> alike;
    for (const Picture& picture : pictures) alike[{picture.texture, file_size(picture.path)}].push_back(&picture);
    std::vector<const Picture*> unsure;
    for (const auto& [key, group] : alike)
        if (group.size() > 1) unsure.insert(unsure.end(), group.begin(), group.end());
    std::vector<u64> hashes(unsure.size());
    texture_preload_run(unsure.size(), threads, [&](size_t i) {
        std::vector<u8> content;
        if (goes_on() && read_file(unsure[i]->path, content, TEXTURE_BYTES_MAX) == FileRead::ok)
            hashes[i] = XXH3_64bits(content.data(), content.size());
    });
    std::unordered_map<u64, u64> first, copies;
    for (size_t i = 0; i < unsure.size(); i++)
        if (const auto [of, is_first] = first.try_emplace(hashes[i], unsure[i]->key); hashes[i] && !is_first)
            copies[unsure[i]->key] = of->second;
    std::erase_if(pictures, [&](const Picture& picture) { return copies.contains(picture.key); });
    std::lock_guard lock(mutex_);
    copies_ = std::move(copies);
    return pictures;
}

void ImageCache::preload(std::vector<Picture> pictures, u64 cap, u32 threads,
                         std::function<void(const TexturePreloadStats&)> done) {
    preload_.start(
        [this, all = std::move(pictures), cap, threads, done = std::move(done)](const BackgroundJob::StillWanted& goes_on) {
            const std::vector<Picture> pictures = without_copies(all, threads, goes_on);
            std::atomic<u64> reserved = 0;
            std::atomic<int> resident = 0, over_cap = 0;
            const u32 errors = texture_preload_run(pictures.size(), threads, [&](size_t i) {
                TextureImage size;
                if (!goes_on()) return;
                if (!read_size(pictures[i].path, &size)) {
                    load(pictures[i].path, TEXTURE_BYTES_MAX); // logs why the picture can't be shown
                    return;
                }
                const u64 bytes = u64(size.width) * size.height * 4;
                const bool fits = reserved.fetch_add(bytes) + bytes <= cap;
                const SharedImage image = fits ? load(pictures[i].path, bytes) : nullptr;
                over_cap += !fits;
                resident += image != nullptr;
                if (image)
                    keep(pictures[i], image);
                else
                    reserved -= bytes;
            });
            const int count = int(pictures.size());
            if (goes_on()) done({count, resident, over_cap, count - resident - over_cap, int(errors), reserved});
        });
}
