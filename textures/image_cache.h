// Caches a pack's decoded pictures. A worker thread decodes them, so that requests don't wait. When the budget is used up, the
// least recently used pictures are evicted, except for preloaded ones. Pictures on the screen stay alive even then.
#pragma once

#include "common/texture_images.h"
#include "platform/background.h"

#include <deque>
#include <memory>
#include <unordered_map>

using SharedImage = std::shared_ptr<const TextureImage>;

// Calls work(0) to work(count - 1), on several threads at once. Returns how many calls threw.
u32 texture_preload_run(size_t count, u32 threads, const std::function<void(size_t)>& work);

struct TexturePreloadStats {
    int candidates = 0, resident = 0, over_cap = 0, failed = 0, worker_errors = 0;
    u64 bytes = 0;
};

class ImageCache {
public:
    struct Info {
        u64 images, evictions, bytes;
    };
    struct Picture {
        u64 key, texture;
        std::string path;
    };

    explicit ImageCache(u64 budget = TEXTURE_BYTES_MAX) : budget_(budget) {}
    ~ImageCache();

    // Requests a picture. Returns 1 if it is ready, 0 if it may be ready later, and -1 if it can't be shown.
    int request(u64 key, const std::string& path);
    // Returns the picture, or null if it isn't ready.
    SharedImage acquire(u64 key);
    void set_budget(u64 bytes);
    Info info();

    // Decodes the pictures in the background, as many as fit under the cap. These pictures are never evicted. `done` is called
    // at the end, on another thread, unless preloading was stopped before.
    void preload(std::vector<Picture> pictures, u64 cap, u32 threads, std::function<void(const TexturePreloadStats&)> done);
    // Returns the key under which a picture is decoded. For a texture whose palette fades, packs contain a copy of the same
    // picture for each palette. Once preloading has found the copies, those that aren't decoded yet share the key of the first
    // one.
    u64 picture_of(u64 key);

private:
    enum State { QUEUED, DECODING, READY, FAILED };
    struct Item {
        State state = QUEUED;
        std::string path;
        SharedImage image;
        u64 last_use = 0;
        bool pinned = false;
        u64 bytes() const { return image ? image->pixels.size() : 0; }
    };

    void run();
    void decode_next(std::unique_lock<std::mutex>& lock);
    std::vector<Picture> without_copies(std::vector<Picture> pictures, u32 threads, const BackgroundJob::StillWanted& goes_on);
    void keep(const Picture& picture, const SharedImage& image);
    bool make_room(u64 incoming);
    bool evict_one(bool also_failed);

    std::mutex mutex_;
    std::condition_variable wake_;
    std::unordered_map<u64, Item> items_;
    std::unordered_map<u64, u64> copies_; // maps a copy's key to the key of the first picture
    std::deque<u64> queue_;
    std::thread worker_;
    u64 budget_, used_ = 0, clock_ = 0, images_ = 0, evictions_ = 0;
    u64 pinned_bytes_ = 0; // size of the preloaded pictures, which don't count toward the budget
    size_t pinned_ = 0;
    bool stop_ = false;
    BackgroundJob preload_; // the last member, so that it stops before the others are destroyed
};
