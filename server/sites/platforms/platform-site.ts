import type { AssetFileEntry } from "../../../common/asset-file-entry.ts";
import { isPlainRecord } from "../../../common/exact-record.ts";
import { Failure } from "../../../common/failure.ts";
import { listOf, numberOf, textOf } from "../../../common/product/loose-values.ts";
import type { OutboundHttp } from "../../core/outbound-http.ts";
import { shortenName } from "../../files/short-name.ts";
import type { FetchFolder } from "../fetch-folder.ts";
import { refusalStatus } from "../site-run.ts";
import type { PlatformSource } from "./platform-auth.ts";

/** A model site, with all that sets it apart from the others. */
export interface PlatformSite {
  source: PlatformSource;
  /** In messages. */
  label: string;
  /** What the record of an import says that came to nothing. */
  importFailed: string;
  /** What callers hear who have set no key, where the site wants one. */
  missingKey: { search?: string; grab?: string };
  /** The page on which people see a model. */
  pageOf(id: string): string;
  search(access: SiteAccess, wanted: WantedPage): Promise<PlatformSearchResult>;
  /** Asks for a model, as far as that is needed to know it. */
  findModel(access: SiteAccess, wanted: WantedModel): Promise<SiteModel>;
}

/** The ways to a site, and the user's key for it, which may be empty. */
export interface SiteAccess extends Pick<OutboundHttp, "httpGet" | "httpPost" | "downloadToFile" | "getAgent"> {
  key: string;
}

/** What a search asks for. Each site has its own words for the order, and its own way to turn pages. */
interface WantedPage {
  q: string;
  sort?: string;
  limit: number;
  offset: number;
  page: number;
  cursor: string;
}

export interface WantedModel {
  id: string;
  title: string;
}

interface PlatformSearchResult {
  list: PlatformSearchItem[];
  total: number;
  offset?: number;
  limit?: number;
  nextCursor?: string | null;
}

interface PlatformSearchItem {
  id: string;
  title: string;
  cover: string | null;
  creator: string;
  likeCount: number;
  downloadCount: number;
  filesCount: number;
}

/** A model whose files can be fetched. */
export interface SiteModel {
  name: string;
  /** Undefined where the site tells none; then only a collection that the name contains is the model's. */
  tags?: string[];
  /** `passCheckPoint` is due before each file: it throws when the user has had enough. */
  fetchFiles(folder: FetchFolder, passCheckPoint: () => Promise<void>): Promise<SiteFiles>;
}

interface SiteFiles {
  cover: string | null;
  /** Also those that are only known, and weren't fetched. */
  files: AssetFileEntry[];
}

export const COVER_NAME = "cover.jpg";

/** The next attempt would take a model without files for one that is there. */
export const nothingDownloaded = (label: string) => new Error(`No ${label} files could be downloaded.`);

export function withQuery(address: string, values: Record<string, string | number>): string {
  const url = new URL(address);
  for (const [name, value] of Object.entries(values)) url.searchParams.set(name, String(value));
  return url.href;
}

/** What a site answers to a search. Its refusals are handed on. */
export function readSearchAnswer(label: string, response: { status: number; body: Buffer | string }): unknown {
  if (response.status !== 200) throw new Failure(refusalStatus(response.status), `${label} API ${response.status}`);
  return readAnswer(label, response);
}

/** What a site answers about a model. A refusal is no model without files: the next attempt would find that one. */
export function readModelAnswer(label: string, response: { status: number; body: Buffer | string }): unknown {
  const { status } = response;
  if (status < 200 || status > 299) throw new Error(`${label} API ${status}`);
  return readAnswer(label, response);
}

/** The JSON of an answer. The parser's own message would quote from it, and it may repeat the user's key. */
export function readAnswer(label: string, { body }: { body: Buffer | string }): unknown {
  try {
    return JSON.parse(body.toString());
  } catch {
    throw new Error(`${label} answered with something other than JSON.`);
  }
}

/** The names of a model's tags, which come as texts or as records. */
export function tagNamesOf(tags: unknown): string[] {
  return listOf(tags)
    .map((tag) => textOf(isPlainRecord(tag) ? tag.name : tag))
    .filter(Boolean);
}

/** A file that wasn't fetched. */
export function knownFile(name: string, size: unknown): AssetFileEntry {
  return { name, downloaded: false, localName: null, size: numberOf(size) ?? 0 };
}

/** As much of a model's name as goes into those of folders and files. */
export function titlePartOf(name: string): string {
  return name
    .replace(/[^A-Za-z0-9\u4e00-\u9fff\s]/g, "")
    .replace(/\s+/g, "_")
    .slice(0, 40);
}

/** A name from a site as file systems take it; the fallback when nothing of it can be used. */
export function localNameOf(name: string, fallback: string): string {
  const [cleaned, cleanedFallback] = [name, fallback].map((one) =>
    shortenName(one.replace(/[<>:"/\\|?*]/g, "_"), LONGEST_NAME),
  );
  return /^\.{0,2}$/.test(cleaned!) ? cleanedFallback! : cleaned!;
}

/** File systems take 255 bytes; the rest is left for the number of a name that is taken, and for the ending of a download. */
const LONGEST_NAME = { maxLength: 200, maxBytes: 230 };
