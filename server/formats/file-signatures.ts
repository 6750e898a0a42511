/*
 * Recognizes a file by its first bytes: a list of tests is asked in order, and the first that
 * matches decides. One list answers with asset type, format and name of the check, the other with
 * a picture's short format name. Both are filled while the module loads, with tests that holds and
 * hasBrand make; how many bytes are looked at is up to the caller.
 */
import type { AssetType } from "../../common/asset-types.ts";

/** A picture made of text may have a preface. */
const SVG_WINDOW_BYTES = 512;

type SignatureFact = readonly [assetType: AssetType, format: string, check: string];

/** The format that the first bytes of a file prove, whatever its name says. */
export function formatBySignature(head: Buffer): SignatureFact | null {
  return SIGNATURES.find(([matches]) => matches(head))?.[1] ?? null;
}

/** What kind of picture the first bytes prove; empty when they are none that a browser shows. */
export function detectRemoteImageFormat(head: Buffer): string {
  return PICTURES.find(([, matches]) => matches(head))?.[0] ?? "";
}

type Signature = readonly [matches: (head: Buffer) => boolean, fact: SignatureFact];

/**
 * Order matters: PSB must stand before PSD, whose shorter signature fits both. TAR is found only
 * in a head of at least 262 bytes, as its mark lies at 257.
 */
const SIGNATURES: readonly Signature[] = [
  [holds("\x89PNG\r\n\x1a\n"), ["image", "PNG", "png_signature"]],
  [holds("\xff\xd8\xff"), ["image", "JPEG", "jpeg_signature"]],
  [holds("BM"), ["image", "BMP", "bmp_signature"]],
  [holds("II*\0"), ["image", "TIFF", "tiff_signature"]],
  [holds("MM\0*"), ["image", "TIFF", "tiff_signature"]],
  [holds("8BPS\0\x02"), ["image", "PSB", "psd_signature"]],
  [holds("8BPS"), ["image", "PSD", "psd_signature"]],
  [hasBrand("avif", "avis"), ["image", "AVIF", "isobmff_ftyp"]],
  [hasBrand("heic", "heix", "hevc", "mif1"), ["image", "HEIC", "isobmff_ftyp"]],
  [hasBrand("isom", "iso2", "mp41", "mp42", "avc1"), ["video", "MP4", "isobmff_ftyp"]],
  [holds("\x1f\x8b"), ["archive", "GZIP", "gzip_signature"]],
  [holds("BZh"), ["archive", "BZIP2", "bzip2_signature"]],
  [holds("\xfd7zXZ\0"), ["archive", "XZ", "xz_signature"]],
  [holds("\x28\xb5\x2f\xfd"), ["archive", "ZSTANDARD", "zstandard_signature"]],
  [holds("ustar", 257), ["archive", "TAR", "tar_ustar"]],
  [holds("%PDF-"), ["document", "PDF", "pdf_signature"]],
];

const PICTURES: readonly [format: string, matches: (head: Buffer) => boolean][] = [
  ["jpg", holds("\xff\xd8\xff")],
  ["png", holds("\x89PNG\r\n\x1a\n")],
  ["webp", (head) => holds("RIFF")(head) && holds("WEBP", 8)(head)],
  ["gif", (head) => holds("GIF87a")(head) || holds("GIF89a")(head)],
  ["avif", (head) => holds("ftyp", 4)(head) && /avi[fs]|hei[cx]|m[is]f1/.test(head.toString("latin1", 8, 16))],
  ["bmp", holds("BM")],
  ["svg", (head) => /^\s*<(svg|\?xml.*<svg)/is.test(head.toString("utf8", 0, SVG_WINDOW_BYTES))],
];

/**
 * Latin1 makes one character of each byte, so "\xff" stands for the byte 255. A head that is too
 * short gives a shorter text and doesn't match.
 */
function holds(text: string, offset = 0) {
  return (head: Buffer) => head.toString("latin1", offset, offset + text.length) === text;
}

/**
 * Compares just the four bytes behind "ftyp", in lower case.
 */
function hasBrand(...brands: string[]) {
  const isContainer = holds("ftyp", 4);
  return (head: Buffer) => isContainer(head) && brands.includes(head.toString("latin1", 8, 12).toLowerCase());
}
