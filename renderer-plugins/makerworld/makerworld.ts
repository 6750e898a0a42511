import type {
  Asset,
  AssetFile,
  Command,
  DetailAction,
  HostApi,
  RemoteAnswer,
  RemoteFile,
  Translate,
} from "./host-api.ts";

/**
 * The plug-in is one object: its state, and operations that modules share by calling them on `this`. A module offers
 * its operations as `CloudClient & ThisType<MakerWorld>`, and `index.ts` puts them all together.
 */
export interface MakerWorld
  extends MakerWorldState,
    Lifecycle,
    CloudClient,
    Drawer,
    ThumbnailLoader,
    ChallengeRecovery,
    SignIn,
    Downloads,
    DownloadQueue {}

/** Each has accounts, designs and hosts of its own. The same number is another design in the other one. */
export type Region = "global" | "china";
export type SearchSort = "likeCount" | "downloadCount" | "publishTime";
/** How many designs a page of results has. */
export const PAGE = 48;

export type DrawerTab = "search" | "queue" | "auto";
export type ImageScopeName = "grid" | "queue";

/** JSON of the cloud, of which nothing is known until it is read. */
export type CloudRecord = Readonly<Record<string, unknown>>;

/** A new one for each activation or attempt: whoever holds another has been overtaken. */
export type Token = object;

export interface MakerWorldState {
  _reg: unknown;
  _api: HostApi;
  _t: Translate;
  _deactivating: boolean;

  _headerBtn: HTMLButtonElement;
  _openCmd: Command | undefined;
  _detailAction: DetailAction | undefined;
  _unsubLang: () => void;
  _loginNeededHandler: () => void;
  _agentToolNames: string[];

  /** Signed in to neither at first. */
  _state: Record<Region, { loggedIn: boolean; email: string }>;
  _loginRegion: Region;
  _loginMethod?: "password" | "sms";
  /** A session could not be put back: nothing is asked or stored with an account any more. */
  _authStorageFault?: boolean;
  _authWriteTail?: Promise<unknown>;
  _smsGeneration?: number;
  _pendingSms?: MakerWorldPendingSms | null;
  _smsUnconfirmed?: MakerWorldSmsAttempt | null;
  _smsTimer?: ReturnType<typeof setInterval> | null;
  _smsNextSendAt?: number;
  _smsSending?: boolean;
  _smsVerifying?: boolean;

  _panel: HTMLElement | null;
  _tab: DrawerTab;
  _search: { q: string; sort: SearchSort; page: number; total: number; hotSort?: SearchSort | null };
  /** The designs that are ticked in the grid. Their cards know their regions. */
  _selected: Set<string>;
  _searchGeneration?: number;
  _searchOwner?: MakerWorldSearchOwner | null;

  _imageObjectUrls: Set<string>;
  _imageScopes: Map<ImageScopeName, MakerWorldImageScope>;
  _imageJobs: MakerWorldImageJob[];
  _imageActive: number;
  _imageEpoch: number;
  _imageCache: Map<string, MakerWorldImageEntry>;
  _imageCacheBytes: number;
  _imageInflight: Map<string, Promise<MakerWorldImageEntry>>;
  _imgObserver?: IntersectionObserver | null;

  /** Shared by all downloads. */
  _rl: { wait(): Promise<void> };
  _downloadAttempt: number;
  _downloadEpoch: Token;
  _downloadRecovery: MakerWorldRecoveryIntent | null;
  _recoveryFlight: Token | null;
  _batchDownloading?: boolean;
  _queue: { items: MakerWorldQueueItem[]; running: boolean; paused: boolean };
}

/** Starting and ending, the way into the drawer, and what all modules need. */
export interface Lifecycle {
  activate(api: HostApi): Promise<void>;
  deactivate(): Promise<void>;
  _registerAgentTools(): Promise<void>;
  _toolRegion(region: unknown): Region;
  _toolLimit(value: unknown, fallback: number): number;
  _toolOffset(value: unknown): number;
  _addHeaderButton(): HTMLButtonElement;
  _toggle(): void;
  _open(showLogin?: boolean): Promise<void>;
  _close(): void;
  /** An element of the drawer by its id; null also while there is no drawer. */
  _q<Found extends HTMLElement = HTMLElement>(id: string): Found | null;
  /** What the user is told of an error. */
  _errorMessage(error: unknown): string;
  /** The region that is asked when nobody names one. */
  _activeRegion(): Region;
  _esc(text: unknown): string;
}

/** Every failure that the cloud has told of. */
export interface MakerWorldError extends Error {
  /** `MAKERWORLD_AUTH_REQUIRED`, `…_CHALLENGE_REQUIRED`, `…_REQUEST_BLOCKED`, `…_API_ERROR`, or the cloud's own. */
  code: string | number;
  region: Region;
  /** The cloud's HTTP status, 0 when there was none. */
  upstreamStatus: number;
  statusCode: number;
  captchaRequired?: boolean;
}

export interface CloudCall {
  region?: Region;
  method?: string;
  body?: unknown;
  /** Whether it is asked as the region's account; it is unless told otherwise. */
  auth?: boolean;
  retries?: number;
}

export interface CloudPage {
  region?: Region;
  limit?: number;
  offset?: number;
}

export interface MakerWorldSession {
  accessToken: string;
  refreshToken?: string;
}

/** A design as a download needs it. */
export interface MakerWorldDesignRef {
  id: string;
  slug?: string;
  title?: string;
  cover?: string | null;
  region?: Region;
}

export interface MakerWorldDesignSummary extends Required<MakerWorldDesignRef> {
  likeCount: number;
  downloadCount: number;
  creator: string;
}

export interface MakerWorldDesign extends Required<MakerWorldDesignRef> {
  modelId: string;
  creator: string;
  description: string;
  tags: string[];
  instances: { id: string; profileId: string; name: string; profileUrl: string | null; pictures: unknown[] }[];
  createdAt: unknown;
  updatedAt: unknown;
}

/** A design that has something new, of which the library holds an older state. */
export interface MakerWorldUpdate extends Required<MakerWorldDesignRef> {
  /** The asset's id. */
  dbId: string;
}

/** Why an answer to a sign-in wasn't taken. */
export type AuthRejection =
  | "AUTH_SHAPE"
  | "AUTH_TYPES"
  | "AUTH_REJECTED"
  | "AUTH_CHALLENGE"
  | "AUTH_TOKEN_MISSING"
  | "AUTH_TOKEN_INVALID"
  | "AUTH_UNCLASSIFIED";

/** Asks the cloud, and keeps the accounts' sessions. */
export interface CloudClient {
  /** Answers the cloud's JSON; an empty record where an answer isn't JSON and that does no harm. */
  _bambuJson(path: string, call?: CloudCall): Promise<CloudRecord>;
  _makeApiError(answer: CloudRecord, status: number, region: Region): MakerWorldError;
  /** Answers whether it is saved: false when `isCurrent` ended meanwhile, and then all is as it was. */
  _saveSession(region: Region, email: string, session: MakerWorldSession, isCurrent?: () => boolean): Promise<boolean>;
  _serializeAuthWrite<Result>(work: () => Promise<Result>): Promise<Result>;
  /** Whether an answer proves that a code was sent or, with `isToken`, that somebody is signed in. */
  _validAuthResponse(answer: unknown, isToken?: boolean): boolean;
  _authRejectionClass(answer: unknown): AuthRejection;
  /** The region of the sign-in form, and whether the form is still as it was. */
  _authContext(): { region: Region; current: () => boolean };
  _makerWorldSearch(
    query: string,
    page?: CloudPage & { sort?: SearchSort },
  ): Promise<{ list: MakerWorldDesignSummary[]; total: number; offset: number; limit: number }>;
  _makerWorldDesign(id: string, options?: { region?: Region }): Promise<MakerWorldDesign>;
  _makerWorldFavorites(page?: CloudPage): Promise<{ list: MakerWorldDesignSummary[]; total: number }>;
  _makerWorldUpdates(options?: { region?: Region }): Promise<{ updates: MakerWorldUpdate[]; checked: number }>;
}

export interface MakerWorldSearchOwner {
  key: string;
  region: Region;
  generation: number;
  panel: HTMLElement | null;
}

/** The drawer's elements, its tabs, and the search in it. */
export interface Drawer {
  _injectCSS(): void;
  _buildPanel(): HTMLElement;
  _switchTab(tab: DrawerTab): void;
  _beginSearchView(key: string): MakerWorldSearchOwner | null;
  _cancelSearchView(): void;
  _isSearchViewCurrent(owner: MakerWorldSearchOwner): boolean;
  _finishSearchView(owner: MakerWorldSearchOwner): void;
  _doSearch(page?: number): Promise<void>;
  /** A card names its design in `data-id`, `data-region`, `data-slug` and `data-title`. */
  _renderGrid(list: readonly MakerWorldDesignSummary[]): void;
  _renderPag(pages: number): void;
  _selectAll(): void;
  _updateBatchBtn(): void;
}

export interface MakerWorldImageScope {
  urls: Set<string>;
  pending: WeakSet<HTMLImageElement>;
  cleanups: Set<() => void>;
  observer: IntersectionObserver | null;
}

export interface MakerWorldImageJob {
  img: HTMLImageElement;
  url: string;
  scope: ImageScopeName;
  state: MakerWorldImageScope;
  resolve: () => void;
}

export interface MakerWorldImageEntry {
  blob: Blob;
  epoch: number;
  /** 0 until it was first shown. */
  expires: number;
  invalid: boolean;
}

/** The covers in the grid and in the queue. */
export interface ThumbnailLoader {
  _releaseImages(scope: ImageScopeName): void;
  _observeImages(scope: ImageScopeName): void;
  _loadRemoteImage(img: HTMLImageElement, url: string, scope?: ImageScopeName): Promise<void>;
  _drainImages(): void;
  _clearImageCache(): void;
  _evictImage(url: string, entry: MakerWorldImageEntry): void;
  _cachedImage(url: string): MakerWorldImageEntry | null;
  _rememberImage(url: string, entry: MakerWorldImageEntry): void;
  _imageData(url: string): Promise<MakerWorldImageEntry>;
  _runImage(job: MakerWorldImageJob): Promise<void>;
}

/** What a download that was refused with 418 hands over. */
export interface MakerWorldRecoveryTarget {
  kind: "grab" | "detail" | "queue";
  id: string | number;
  slug?: string;
  region: Region;
  /** The asset's id, for `detail`. */
  modelId?: string | number;
  queueItem?: MakerWorldQueueItem | null;
  attempt?: number;
  epoch?: Token;
}

/** The one download that the user is offered to try again. */
export interface MakerWorldRecoveryIntent {
  kind: MakerWorldRecoveryTarget["kind"];
  id: string;
  slug: string;
  region: Region;
  modelId?: string;
  queueItem?: MakerWorldQueueItem;
  messageKey: "makerworld.challengeRequired" | "makerworld.requestBlocked";
  /** Both are there once it was tried again. */
  attempt?: number;
  epoch?: Token;
}

/** What the user can do when the cloud refuses a download. */
export interface ChallengeRecovery {
  _offerDownloadRecovery(
    error: unknown,
    target: MakerWorldRecoveryTarget,
    owner?: MakerWorldRecoveryIntent | null,
  ): Promise<void>;
  _renderDownloadRecovery(): void;
  _verificationURL(target: { id?: unknown; region?: unknown }): string | null;
  _openVerificationWebsite(): Promise<void>;
  _retryDownloadRecovery(): Promise<void>;
}

export interface MakerWorldSmsAttempt {
  phone: string;
  generation: number;
  startedAt: number;
  settled: boolean;
  eligible: boolean;
  used: boolean;
}

export interface MakerWorldPendingSms {
  phone: string;
  region: Region;
  generation: number;
}

export interface SignIn {
  _checkAuth(): Promise<void>;
  _updateAuthUI(): void;
  _showLoginForm(region: Region): void;
  _hideLoginForm(): void;
  _setLoginRegion(region: Region): void;
  _clearSmsAttempt(): void;
  _setLoginMethod(method?: "password" | "sms"): void;
  _onLoginAccountInput(): void;
  _refreshSmsButton(): void;
  _sendSmsCode(): Promise<void>;
  _requestSmsCode(phone: string): Promise<"acknowledged" | "unconfirmed" | "rejected">;
  _canConfirmSmsReceived(attempt: MakerWorldSmsAttempt | null | undefined): boolean;
  _confirmSmsReceived(): void;
  _openSmsCodeEntry(pending: MakerWorldPendingSms): void;
  _verifySmsCode(): Promise<void>;
  _doLogin(): Promise<void>;
  _doVerify(): Promise<void>;
  _logout(region: Region): Promise<void>;
  _testProxy(): Promise<void>;
}

/** What is missing of a design's print profiles. */
export interface MakerWorldProfilePlan {
  files: RemoteFile[];
  expected: Set<string>;
  already: string[];
  total: number;
  skippedLegacy: boolean;
}

export interface MakerWorldDownloadOutcome extends RemoteAnswer {
  profileOutcome: "complete" | "partial" | "unknown";
  confirmed: number;
  total: number;
}

/** Makes assets of designs, and completes those that are there. */
export interface Downloads {
  _batchDownload(): Promise<void>;
  _profileDownload(instance: CloudRecord, remoteModelId: unknown, region: Region): Promise<CloudRecord>;
  _resolveProjectProfiles(
    design: CloudRecord,
    remoteModelId: unknown,
    region: Region,
    stored?: readonly AssetFile[],
  ): Promise<MakerWorldProfilePlan>;
  _reportProjectProfiles(
    plan: MakerWorldProfilePlan,
    answer: RemoteAnswer,
    button?: HTMLButtonElement | null,
  ): MakerWorldDownloadOutcome;
  /** With a button, failures are shown there; without one they are thrown. */
  _grabOne(
    ref: MakerWorldDesignRef,
    button?: HTMLButtonElement | null,
    options?: { queueItem?: MakerWorldQueueItem | null; recoveryOwner?: MakerWorldRecoveryIntent | null },
  ): Promise<MakerWorldDownloadOutcome | undefined>;
  _downloadExistingModel(download: {
    modelId: Asset["id"];
    sourceUrl: string;
    button?: HTMLButtonElement | null;
    recoveryOwner?: MakerWorldRecoveryIntent | null;
  }): Promise<MakerWorldDownloadOutcome | undefined>;
}

export interface MakerWorldQueueItem extends MakerWorldDesignRef {
  status: "pending" | "running" | "done" | "skipped" | "failed" | "cancelled";
  /** `bulk:` with the keyword, `favorites` or `update`. */
  source: string;
  addedAt: number;
  error?: string;
  dbId?: string;
}

/** Downloads one after another, also after a restart, and fills the queue with many at once. */
export interface DownloadQueue {
  _queueSave(): void;
  _updateQBadge(): void;
  _queueAdd(items: readonly (MakerWorldDesignRef & { source?: string })[], source: string): number;
  _queueStart(): void;
  _queueWorker(): Promise<void>;
  _renderQueue(): void;
  _bulkDownloadByKeyword(): Promise<void>;
  _syncFavorites(): Promise<void>;
  _doHotSearch(sort?: SearchSort, page?: number): Promise<void>;
  _checkUpdates(): Promise<void>;
}
