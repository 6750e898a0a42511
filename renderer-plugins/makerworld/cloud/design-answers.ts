import { isPlainRecord, recordOrEmpty } from "../../../common/exact-record.ts";
import type { CloudRecord, MakerWorldDesign, MakerWorldDesignSummary, Region } from "../makerworld.ts";
import { firstOf, firstText } from "./cloud-values.ts";

interface DesignList {
  list: MakerWorldDesignSummary[];
  total: number;
}

const unreadable = () => new Error("MakerWorld sent an answer that can't be read.");

export function readSearchResults(answer: CloudRecord, region: Region): DesignList {
  const items = firstOf(answer, "hits", "list", "designs") ?? [];
  return summarize(answer, requireList(items), (item) => ({
    id: firstText(item, "id", "designId"),
    cover: coverOf(item, "coverSmall", "coverThumbnail", "cover", "coverUrl"),
    region,
  }));
}

/** Null when the answer holds no list at all. */
export function readFavorites(answer: CloudRecord, region: Region): DesignList | null {
  const items = firstOf(answer, "hits", "list", "designs", "data") ?? [];
  if (!Array.isArray(items)) return null;
  return summarize(answer, items, (item) => ({
    id: firstText(item, "designId", "id"),
    cover: coverOf(item, "cover", "coverUrl", "coverPortrait"),
    region,
  }));
}

export function readDesign(answer: CloudRecord, asked: { id: string; region: Region }): MakerWorldDesign {
  const instances = Array.isArray(answer.instances) ? answer.instances : [];
  return {
    id: firstText(answer, "id", "designId") || asked.id,
    modelId: firstText(answer, "modelId", "model_id", "id") || asked.id,
    title: firstText(answer, "title", "titleTranslated", "name"),
    slug: firstText(answer, "slug"),
    cover: coverOf(answer, "coverUrl", "coverPortrait", "coverLandscape", "cover"),
    creator: firstText(recordOrEmpty(firstOf(answer, "designCreator", "creator")), "name", "nickname", "username"),
    description: firstText(answer, "description", "descriptionTranslated"),
    tags: requireList(firstOf(answer, "tags", "tagsTranslated") ?? [])
      .map((tag) => (typeof tag === "string" ? tag : firstText(recordOrEmpty(tag), "name")))
      .filter(Boolean),
    instances: instances.map(readInstance),
    createdAt: answer.createdAt ?? null,
    updatedAt: answer.updatedAt ?? null,
    region: asked.region,
  };
}

function summarize(
  { total }: CloudRecord,
  items: readonly unknown[],
  identify: (item: CloudRecord) => Pick<MakerWorldDesignSummary, "id" | "cover" | "region">,
): DesignList {
  const list = items
    .map(recordOrEmpty)
    .map((item) => ({
      ...identify(item),
      title: firstText(item, "title", "titleTranslated", "name"),
      likeCount: Number(item.likeCount) || 0,
      downloadCount: Number(item.downloadCount) || 0,
      creator: firstText(recordOrEmpty(item.designCreator), "name") || firstText(recordOrEmpty(item.creator), "name"),
      slug: firstText(item, "slug"),
    }))
    .filter(({ id }) => id);
  return { list, total: Number(total) || list.length };
}

function readInstance(instance: unknown): MakerWorldDesign["instances"][number] {
  if (!isPlainRecord(instance)) throw unreadable();
  return {
    id: firstText(instance, "id", "profileId", "profile_id"),
    profileId: firstText(instance, "profileId", "profile_id", "id"),
    name: firstText(instance, "name", "title"),
    profileUrl: firstText(instance, "url", "profileUrl", "profile_url") || null,
    pictures: Array.isArray(instance.pictures) ? instance.pictures : [],
  };
}

function coverOf(item: CloudRecord, ...names: readonly string[]): string | null {
  return firstText(item, ...names) || null;
}

function requireList(value: unknown): readonly unknown[] {
  if (!Array.isArray(value)) throw unreadable();
  return value;
}
