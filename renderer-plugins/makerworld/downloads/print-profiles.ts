import type { CloudRecord } from "../makerworld.ts";

const PROFILE_FILE_EXT = /\.(3mf|stl|zip|step|stp|obj|gcode)$/i;
const MAX_NAME_LENGTH = 160;
const PROFILE_ID = /^[A-Za-z0-9_-]{1,96}$/;

/** A safe name for the file of a print profile, whatever the cloud calls it. */
export function profileFilename(name: unknown, fallback: string): string {
  const base = lastSegment(String(name ?? "")) || fallback;
  const known = PROFILE_FILE_EXT.exec(base)?.[0];
  const stem = known ? base.slice(0, -known.length) : base;
  const extension = known ?? ".3mf";
  return stem.slice(0, MAX_NAME_LENGTH - extension.length) + extension;
}

function lastSegment(path: string): string {
  return path.slice(Math.max(path.lastIndexOf("/"), path.lastIndexOf("\\")) + 1).trim();
}

/** By this a file in the library is known again as one of a design's print profiles. Null without a usable id. */
export function profileIdentity({ id, profileId, profile_id }: CloudRecord): string | null {
  const given = id || profileId || profile_id;
  if (!given || !PROFILE_ID.test(String(given))) return null;
  return `mw:${id ? "instance" : "profile"}:${given}`;
}
