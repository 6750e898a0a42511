/*
 * Queues pictures, fetches their bytes through the program and shows them by object URLs, with a
 * bounded memory of those that were shown. _observeImages picks what is in view, _loadRemoteImage
 * queues it, _drainImages starts it and _runImage takes one picture from fetch to load or error.
 * Each scope has a state object; replacing it in _releaseImages makes older work out of date, as
 * isCurrent compares the two. The epoch does the same for the cache. A slot belongs to a request
 * and not to a picture, so it is free again before the browser decodes the bytes.
 */
import type { Translate } from "../host-api.ts";
import type { ImageScopeName, MakerWorld, MakerWorldImageScope, ThumbnailLoader } from "../makerworld.ts";
import { isDrawerShown } from "./drawer-elements.ts";

const TRANSPORT_SLOTS = 4;
const VISIBILITY_MARGIN_PX = 80;
const CACHE_LIFETIME_MS = 300_000;
const MAX_CACHED_IMAGES = 64;
const MAX_CACHED_BYTES = 32 * 1024 * 1024;
const MAX_IMAGE_BYTES = 8 * 1024 * 1024;
const ACCEPT = "image/avif,image/webp,image/*,*/*";
const IMAGE_TYPES = ["image/png", "image/jpeg", "image/webp", "image/gif", "image/avif"];
/** Some hosts have no better name for a PNG. */
const UNNAMED_TYPE = "application/octet-stream";
/** The signature of a PNG file, then the length and the type of its first chunk. */
const PNG_BEGINNING = [137, 80, 78, 71, 13, 10, 26, 10, 0, 0, 0, 13, 73, 72, 68, 82];
const PNG_HEADER_BYTES = 33;

/** What holds the pictures of a scope, and what scrolls around them. */
const PLACES: Readonly<Record<ImageScopeName, { container: string; scrollingArea: string }>> = {
  grid: { container: "mwp-grid", scrollingArea: "mwp-body" },
  queue: { container: "mwp-q-list", scrollingArea: "mwp-q-list" },
};

/**
 * Shows the pictures whose addresses stand in `data-src`. Only the program may fetch them, so they are shown from their
 * bytes: those in view first, a few at a time.
 */
export const thumbnailLoader: ThumbnailLoader & ThisType<MakerWorld> = {
  _releaseImages(scope) {
    const released = this._imageScopes.get(scope);
    // The new state comes first, so that isCurrent is already false for the old pictures while
    // they are cleaned up.
    this._imageScopes.set(scope, { urls: new Set(), pending: new WeakSet(), cleanups: new Set(), observer: null });
    released?.observer?.disconnect();
    for (const cleanUp of released?.cleanups ?? []) cleanUp();
    for (const objectUrl of released?.urls ?? []) revoke(this, objectUrl);

    const dropped = this._imageJobs.filter((job) => job.scope === scope);
    this._imageJobs = this._imageJobs.filter((job) => job.scope !== scope);
    // A dropped job won't run, so the _loadRemoteImage that waits for it is ended here.
    for (const job of dropped) job.resolve();
  },

  _observeImages(scope) {
    const container = this._q(PLACES[scope].container);
    const area = this._q(PLACES[scope].scrollingArea);
    if (!container || !area || !isDrawerShown(this)) return;
    const state = scopeState(this, scope);
    const load = (picture: HTMLImageElement) => void this._loadRemoteImage(picture, picture.dataset.src ?? "", scope);
    state.observer?.disconnect();
    const observer = new IntersectionObserver(
      (entries) => {
        for (const { isIntersecting, target } of entries) {
          // A callback may come after the scope was released; its pictures then belong to the old
          // state.
          if (!isIntersecting || this._imageScopes.get(scope) !== state) continue;
          observer.unobserve(target);
          load(target as HTMLImageElement);
        }
      },
      { root: area, rootMargin: `${VISIBILITY_MARGIN_PX}px` },
    );
    state.observer = observer;
    if (scope === "grid") this._imgObserver = observer;

    const view = area.getBoundingClientRect();
    for (const picture of container.querySelectorAll<HTMLImageElement>("img[data-src]")) {
      // This check ignores the margin: a picture 40 px below the view goes to the observer, which
      // loads it because it lies within the 80.
      if (isOverlapping(picture.getBoundingClientRect(), view)) load(picture);
      else observer.observe(picture);
    }
  },

  /** Ends when the picture is shown, has failed, or isn't wanted any more. */
  async _loadRemoteImage(img, url, scope = "grid") {
    const state = scopeState(this, scope);
    // A picture that is queued or running isn't queued twice. The mark goes when its run ends, or
    // with the whole state.
    if (state.pending.has(img)) return;
    state.pending.add(img);
    await new Promise<void>((resolve) => {
      this._imageJobs.push({ img, url, scope, state, resolve });
      this._drainImages();
    });
  },

  /** Oldest first. What needs no request of its own overtakes the others while all slots are taken. */
  _drainImages() {
    for (;;) {
      const isFree = this._imageActive < TRANSPORT_SLOTS;
      const job = this._imageJobs.find(({ url }) => isFree || this._cachedImage(url) || this._imageInflight.has(url));
      if (!job) return;
      // The job leaves the queue before it runs, since the end of a run leads back here. _runImage
      // goes on without a pause as far as _imageData, so its slot is counted before the loop looks
      // again.
      this._imageJobs.splice(this._imageJobs.indexOf(job), 1);
      void this._runImage(job).then(() => {
        job.state.pending.delete(job.img);
        job.resolve();
        this._drainImages();
      });
    }
  },

  // Tries the memory, then a request under way for the same address, and only then takes a slot
  // for a new one.
  _imageData(url) {
    const cached = this._cachedImage(url);
    if (cached) {
      markUsed(this._imageCache, url, cached);
      return Promise.resolve(cached);
    }
    const shared = this._imageInflight.get(url);
    if (shared) return shared;

    const epoch = this._imageEpoch;
    const request = fetchImage(this, url).then((blob) => ({ blob, epoch, expires: 0, invalid: false }));
    this._imageActive++;
    this._imageInflight.set(url, request);
    const end = () => {
      // After _clearImageCache a newer request may stand under this address, and it must stay. The
      // slot is given back in either case.
      if (this._imageInflight.get(url) === request) this._imageInflight.delete(url);
      this._imageActive--;
      this._drainImages();
    };
    request.then(end, end);
    return request;
  },

  _cachedImage(url) {
    const entry = this._imageCache.get(url);
    if (!entry) return null;
    if (!entry.invalid && entry.expires > Date.now()) return entry;
    this._evictImage(url, entry);
    return null;
  },

  _evictImage(url, entry) {
    // An older entry must not remove a newer one under the same address, nor take its own size
    // from the sum.
    if (this._imageCache.get(url) !== entry) return;
    this._imageCache.delete(url);
    this._imageCacheBytes -= entry.blob.size;
  },

  /** Only what was really shown comes here. */
  _rememberImage(url, entry) {
    if (entry.invalid || entry.epoch !== this._imageEpoch) return;
    // 0 means not remembered yet. A later showing keeps the first deadline, so an entry lasts five
    // minutes however often it is seen.
    entry.expires ||= Date.now() + CACHE_LIFETIME_MS;
    if (entry.expires <= Date.now()) return;
    const kept = this._imageCache.get(url);
    if (kept && kept !== entry) return;
    if (!kept) this._imageCacheBytes += entry.blob.size;
    markUsed(this._imageCache, url, entry);
    // Oldest first; deleting while a Map is walked is allowed. A fetched picture has at most 8
    // MiB, so the loop ends before it reaches the entry just added.
    for (const [oldest, oldestEntry] of this._imageCache) {
      if (this._imageCache.size <= MAX_CACHED_IMAGES && this._imageCacheBytes <= MAX_CACHED_BYTES) return;
      this._evictImage(oldest, oldestEntry);
    }
  },

  /** Requests under way go on, and keep their slots; what they bring is too old for the new cache. */
  _clearImageCache() {
    // The first call also sets these fields up, with epoch 1. _imageActive stays as it is, because
    // old requests still count themselves off.
    this._imageEpoch = (this._imageEpoch ?? 0) + 1;
    this._imageCache = new Map();
    this._imageCacheBytes = 0;
    this._imageInflight = new Map();
  },

  async _runImage({ img, url, scope, state }) {
    // Asked again after each wait, as the page, the drawer or the plug-in may be gone by then.
    const isCurrent = () =>
      !this._deactivating && img.isConnected && isDrawerShown(this) && this._imageScopes.get(scope) === state;
    if (!isCurrent()) return;

    let objectUrl = "";
    let finish = () => {};
    const isFinished = new Promise<void>((resolve) => {
      finish = resolve;
    });
    const withdraw = () => {
      state.urls.delete(objectUrl);
      revoke(this, objectUrl);
    };
    // _releaseImages calls this for a page that is left; finish ends a run that still waits for
    // the browser.
    const cleanUp = () => {
      withdraw();
      Object.assign(img, { onload: null, onerror: null, onclick: null });
      finish();
    };
    const fail = () => {
      cleanUp();
      state.cleanups.delete(cleanUp);
      // This comes after cleanUp, which would take the click handler off again. The retry asks
      // isCurrent once more, because the click may come much later.
      if (isCurrent()) showUnavailable(img, this._t, () => isCurrent() && this._loadRemoteImage(img, url, scope));
    };
    // Registered before the first wait, so that a release during the request finds it.
    state.cleanups.add(cleanUp);
    img.onclick = null;
    img.classList.remove("loaded", "failed");

    const entry = await this._imageData(url).catch(() => null);
    if (!isCurrent()) return;
    if (!entry) {
      fail();
      return;
    }
    objectUrl = URL.createObjectURL(entry.blob);
    this._imageObjectUrls.add(objectUrl);
    state.urls.add(objectUrl);
    // The picture is remembered now that it has been decoded. Its URL is kept until the scope is
    // released.
    img.onload = () => {
      if (isCurrent()) {
        this._rememberImage(url, entry);
        showLoaded(img);
      } else withdraw();
      finish();
    };
    img.onerror = () => {
      if (isCurrent()) {
        entry.invalid = true; // another picture may share it, and mustn't bring it into the cache
        this._evictImage(url, entry);
      }
      fail();
    };
    img.src = objectUrl;
    await isFinished;
  },
};

function scopeState(plugin: MakerWorld, scope: ImageScopeName): MakerWorldImageScope {
  if (!plugin._imageScopes.has(scope)) plugin._releaseImages(scope);
  return plugin._imageScopes.get(scope)!;
}

function revoke({ _imageObjectUrls }: MakerWorld, objectUrl: string): void {
  // delete tells whether the URL was still held, so a second call, or one before a URL exists,
  // does nothing.
  if (_imageObjectUrls.delete(objectUrl)) URL.revokeObjectURL(objectUrl);
}

/** A map keeps the order in which its entries came, so the one used last goes to the end. */
function markUsed<Entry>(cache: Map<string, Entry>, url: string, entry: Entry): void {
  cache.delete(url);
  cache.set(url, entry);
}

function isOverlapping(box: DOMRect, view: DOMRect): boolean {
  // An element that isn't laid out has an empty box and doesn't count as in view. Boxes that only
  // touch don't overlap either.
  const haveArea = [box, view].every(({ width, height }) => width > 0 && height > 0);
  return haveArea && box.bottom > view.top && box.top < view.bottom && box.right > view.left && box.left < view.right;
}

async function fetchImage({ _api }: MakerWorld, url: string): Promise<Blob> {
  if (!/^https?:/i.test(url)) throw new Error("IMAGE_URL");
  const { status, headers, arrayBuffer } = await _api.network.fetch(url, { headers: { Accept: ACCEPT } });
  if (status < 200 || status >= 300) throw new Error("IMAGE_HTTP");
  // "image/jpeg; charset=binary" becomes image/jpeg; without the header the type is empty and is
  // refused below.
  const [declared = ""] = (headers["content-type"] ?? "").split(";");
  const type = declared.trim().toLowerCase();
  if (type !== UNNAMED_TYPE && !IMAGE_TYPES.includes(type)) throw new Error("IMAGE_TYPE");
  const bytes = new Uint8Array(await arrayBuffer());
  if (bytes.length === 0 || bytes.length > MAX_IMAGE_BYTES) throw new Error("IMAGE_SIZE");
  if (type === UNNAMED_TYPE && !isPng(bytes)) throw new Error("IMAGE_TYPE");
  return new Blob([bytes], { type: type === UNNAMED_TYPE ? "image/png" : type });
}

function isPng(bytes: Uint8Array): boolean {
  if (bytes.length < PNG_HEADER_BYTES || !PNG_BEGINNING.every((byte, index) => bytes[index] === byte)) return false;
  const header = new DataView(bytes.buffer, bytes.byteOffset);
  // Big-endian, as PNG has it: the bytes 0, 0, 0, 1 give 1.
  const [width, height] = [header.getUint32(16), header.getUint32(20)];
  return width > 0 && height > 0;
}

function showLoaded(picture: HTMLImageElement): void {
  picture.classList.add("loaded");
  picture.alt = "";
  picture.title = "";
  picture.removeAttribute("role");
  if (picture.hasAttribute("tabindex")) picture.tabIndex = -1; // it may have the focus
}

/** The picture becomes a button that tries again, once. */
function showUnavailable(picture: HTMLImageElement, translate: Translate, retry: () => unknown): void {
  picture.alt = translate("makerworld.imageUnavailable");
  picture.src = ""; // the browser shows the text only when an address is taken away while the text is there
  picture.removeAttribute("src");
  picture.classList.add("loaded", "failed");
  picture.title = translate("makerworld.imageRetry");
  picture.setAttribute("role", "button");
  picture.tabIndex = 0;
  picture.onclick = () => {
    // Cleared first, so that a double click starts one retry.
    picture.onclick = null;
    retry();
  };
  picture.onkeydown = (event) => {
    if (event.key !== "Enter" && event.key !== " ") return;
    // Space would scroll as well.
    event.preventDefault();
    picture.click();
  };
}
