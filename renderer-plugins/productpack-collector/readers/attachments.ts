/*
 * Finds a page's attachments by going through its opening link and video tags, resolving each
 * address against the base and keeping those whose file ending or wording fits.
 */
import { absolutizeUrl } from "../text/addresses.ts";
import { uniqueBy } from "../text/decoded-data.ts";
import { getAttrs, openingTags } from "../text/markup.ts";
import { type MediaItem, MOST_MEDIA } from "./reader-result.ts";

const VIDEO_FILE = /\.(?:mp4|webm|mov)(?:$|[?#])/i;
const ATTACHED_FILE = /\.(?:mp4|webm|mov|pdf|docx?|xlsx?|csv|txt)(?:$|[?#])/i;
const ATTACHMENT_WORDS = /manual|guide|instruction|video|安装|说明/i;

/** The videos and documents that a page links to. */
export function readAttachments(markup: string, base = ""): MediaItem[] {
  const attachments: MediaItem[] = [];
  for (const tag of openingTags(markup, "a", "source", "video")) {
    const { href, src } = getAttrs(tag);
    const url = absolutizeUrl(href || src, base);
    // The words are sought in the whole opening tag, so a class or title counts, but the text
    // between the tags doesn't.
    if (!url || !(ATTACHED_FILE.test(url) || ATTACHMENT_WORDS.test(tag))) continue;
    // Only the file ending makes a video: a link to /video-guide is taken for its words, yet
    // becomes a document.
    const kind = VIDEO_FILE.test(url) ? "video" : "document";
    attachments.push({ url, role: kind, kind, source: "attachment-reader" });
    // Counted before duplicates are removed, so fewer may be returned.
    if (attachments.length === MOST_MEDIA) break;
  }
  return uniqueBy(attachments, (attachment) => attachment.url);
}
