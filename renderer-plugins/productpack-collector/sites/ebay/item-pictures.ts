/*
 * Gathers an item's pictures from the script data and the image elements of its page and brings
 * their addresses into one form. That form is what makes duplicates visible: the same picture in
 * two sizes ends up with one address. The adapter uses the same normalization for pictures found
 * by the common readers, so both sides can be compared.
 */
import { isPlainRecord } from "../../../../common/exact-record.ts";
import { type MediaItem, MOST_MEDIA } from "../../readers/reader-result.ts";
import { absolutizeUrl, parseAddress } from "../../text/addresses.ts";
import { firstSet, uniqueBy } from "../../text/decoded-data.ts";
import { decodeEntities } from "../../text/entities.ts";
import { cleanText, getAttrs, openingTags, textOf } from "../../text/markup.ts";
import { readScriptData } from "./script-data.ts";

/**
 * Tested against the text, class, id and test id of an image element, not its address; an image
 * with none of these is passed over.
 */
const ITEM_PICTURE = /image|img|carousel|filmstrip|thumb|hero|gallery|picture|ux/i;

/** The item's pictures, the main one first. */
export function getPreviewImages(markup: string, base: string): MediaItem[] {
  // Script data comes first, so its first usable picture becomes the main one. The limit is
  // applied before unusable addresses and duplicates are removed.
  const found = [...listedPictures(markup), ...shownPictures(markup)].slice(0, MOST_MEDIA);
  const pictures = found.flatMap(({ address, alt }) => {
    const url = normalizeEbayImageUrl(address, base);
    return url ? [{ url, source: "adapter", alt: cleanText(alt) }] : [];
  });
  // Roles are given after the removals, so the main picture is one that really remains.
  return uniqueBy(pictures, (picture) => picture.url).map((picture, index) => ({
    ...picture,
    role: index === 0 ? "main_image" : "gallery_image",
    kind: "image",
  }));
}

interface FoundPicture {
  address: unknown;
  alt?: string;
}

/**
 * Entries that aren't records are skipped, and anything but a list counts as no pictures.
 */
function listedPictures(markup: string): FoundPicture[] {
  const list = readScriptData(markup, "fsImgList");
  return (Array.isArray(list) ? list : [])
    .filter(isPlainRecord)
    .map(({ maxImageUrl, displayImgUrl, originalImgUrl, imageUrl, url }) => ({
      address: firstSet(maxImageUrl, displayImgUrl, originalImgUrl, imageUrl, url),
    }));
}

function shownPictures(markup: string): FoundPicture[] {
  // Attributes for zoomed or original pictures are preferred, as the plain source is often a small
  // preview.
  return Array.from(openingTags(markup, "img"), getAttrs)
    .filter((image) => ITEM_PICTURE.test([image.alt, image.class, image.id, image["data-testid"]].join(" ")))
    .map((image) => ({
      address: image["data-zoom-src"] || image["data-originalimg"] || image["data-src"] || image.src,
      alt: image.alt || image.title,
    }));
}

/** The address of a picture in its largest size; empty for drawings and for what holds its own data. */
export function normalizeEbayImageUrl(address: unknown, base: string): string {
  // Slashes may still be written as escapes after parsing, and have to be restored before the
  // address can be recognised.
  const written = decodeEntities(textOf(address).replaceAll(/\\u002F/gi, "/")).trim();
  // An address that begins with "//" gets its scheme here, so it doesn't depend on the base.
  const whole = absolutizeUrl(written.startsWith("//") ? `https:${written}` : written, base);
  const url = parseAddress(whole);
  if (!url) return whole;
  if (/\.svg$/i.test(url.pathname)) return "";
  // The dot or the start of the name is required, so a host that merely ends in the same letters
  // doesn't match. Other hosts keep their path and query.
  if (/(?:^|\.)ebayimg\.com$/.test(url.hostname)) {
    // "/a/s-l500.jpg" becomes "/a/s-l1600.jpg", with the file's ending kept.
    url.pathname = url.pathname.replace(/\/s-l\d+(\.[^./]+)$/i, "/s-l1600$1");
    url.search = "";
  }
  return url.href;
}
