import { extname } from "node:path";
import { isPlainRecord, recordOrEmpty, type UnknownRecord } from "../../../common/exact-record.ts";
import { Failure } from "../../../common/failure.ts";
import { firstText, listOf, textOf } from "../../../common/product/loose-values.ts";
import { webAddress } from "../../../common/web-address.ts";
import { downloadFile } from "../../core/download-helper.ts";
import type { OutboundHttp } from "../../core/outbound-http.ts";
import { MAKERWORLD_CHINA_DOMAIN } from "../../core/outside-addresses.ts";
import { shortenName } from "../../files/short-name.ts";
import { refusalStatus, SiteRefusal } from "../site-run.ts";
import type { MakerWorldAccounts, Region } from "./accounts.ts";
import { type BambuApi, readJson, USER_AGENT } from "./bambu-api.ts";

/** A design that somebody is signed in to fetch. */
export interface WantedDesign {
  designId: string;
  region: Region;
  /** The address of its page, as it was given. */
  address: string;
  token: string;
}

/** The settings for printing a design, in a file of their own. */
interface PrintProfile {
  address: string;
  filename: string | undefined;
  name: string | undefined;
}

const MAX_NAME_LENGTH = 160;
const PICTURE = /^\.(jpe?g|png|webp|gif)$/;

export const NOTHING_DOWNLOADED = "No MakerWorld files could be downloaded.";

const invalidAddress = () => new Failure(400, "A valid MakerWorld model URL is required.");
const authRequired = (region: Region) =>
  new Failure(401, `Sign in to your MakerWorld ${region === "china" ? "China" : "Global"} account first.`, {
    code: "MAKERWORLD_AUTH_REQUIRED",
    region,
  });
const noDetails = (status: number) =>
  new SiteRefusal(refusalStatus(status), "Unable to load MakerWorld design details.");

/** The design that an address shows, with the token of the region's account. */
export function requireDesign({ readAuth }: Pick<MakerWorldAccounts, "readAuth">, address: unknown): WantedDesign {
  const info = modelUrlInfo(address);
  if (!info) throw invalidAddress();
  const token = readAuth(info.region)?.accessToken;
  if (!token) throw authRequired(info.region);
  return { ...info, address: String(address), token };
}

function modelUrlInfo(address: unknown): { designId: string; region: Region } | null {
  const designId = /\/models\/(\d+)/.exec(String(address))?.[1];
  if (!designId) return null;
  try {
    const { href } = webAddress("http:", "https:")(address);
    return { designId, region: href.includes(MAKERWORLD_CHINA_DOMAIN) ? "china" : "global" };
  } catch {
    return null;
  }
}

export async function readDesign({ bambuGet }: BambuApi, { region, designId, token }: WantedDesign) {
  const { status, body } = await bambuGet(region, `/v1/design-service/design/${designId}`, token);
  if (status !== 200) throw noDetails(status);
  return readJson(body);
}

export function profileIdOf(instance: UnknownRecord): string | undefined {
  return firstText(instance.profileId, instance.profile_id, instance.id);
}

/** Where the file of a profile can be had; null when the site doesn't say. */
export async function readProfile(
  { bambuGet }: BambuApi,
  { region, token }: WantedDesign,
  modelId: string,
  id: string,
): Promise<PrintProfile | null> {
  const path = `/v1/iot-service/api/user/profile/${encodeURIComponent(id)}?${new URLSearchParams({ model_id: modelId })}`;
  const profile = readJson((await bambuGet(region, path, token)).body);
  const address = firstText(profile.url, profile.download_url);
  return address ? { address, filename: firstText(profile.filename), name: firstText(profile.name) } : null;
}

/** Fetches from an address that is signed, so that nobody has to be. */
export function downloadPresigned({ getAgent }: Pick<OutboundHttp, "getAgent">, address: string, path: string) {
  const headers = { "User-Agent": USER_AGENT };
  return downloadFile(address, path, { agent: getAgent(address), headers, timeoutMs: 120_000, retries: 3 });
}

export function safeFilename(value: string | undefined, fallback: string): string {
  const name = shortenName((value || fallback).replace(/[^A-Za-z0-9._-]/g, "_"), { maxLength: MAX_NAME_LENGTH });
  return /^\.{0,2}$/.test(name) ? fallback : name;
}

/** The addresses of a design's pictures and those of its profiles, each once. */
export function picturesOf(design: UnknownRecord, instances: readonly UnknownRecord[]): string[] {
  const pictures = [
    recordOrEmpty(design.designExtension).design_pictures,
    ...instances.map((one) => one.pictures),
  ].flatMap(listOf);
  const addresses = pictures.map((picture) =>
    isPlainRecord(picture) ? (firstText(picture.url, picture.imageUrl) ?? "") : textOf(picture),
  );
  return [...new Set(addresses.filter(Boolean))];
}

/** The extension of a picture's file; what can't be told counts as a photo. */
export function pictureExtension(address: string): string {
  const extension = URL.canParse(address) ? extname(new URL(address).pathname).toLowerCase() : "";
  return PICTURE.test(extension) ? extension : ".jpg";
}
