/*
 * Asks ffprobe about a media file and flattens its JSON answer into properties. analyzeMedia runs
 * probe and hands the answer to readAnswer, which takes the first video and the first audio
 * stream. A missing program, a timeout or a failing exit only makes probe return null, and the
 * file's size is reported instead. What throws, such as broken JSON or a file that can't be looked
 * up, ends as an error property and doesn't reach the caller.
 */
import { spawnSync } from "node:child_process";
import { statSync } from "node:fs";
import { environmentForOutsidePrograms } from "../../core/outside-programs.ts";
import { formatByName, type Properties } from "../recognition.ts";

/**
 * spawnSync blocks the thread, so nothing else runs on it for up to this long.
 */
const PROBE_TIMEOUT_MS = 10_000;
const MAX_PROBE_BYTES = 512 * 1024;

/** What ffprobe tells of a video or an audio file; only the file's size when there is no ffprobe or it tells nothing. */
export function analyzeMedia(filePath: string, kind: "video" | "audio"): Properties {
  const fallbackFormat = kind === "video" ? "Video" : "Audio";
  try {
    const answer = probe(filePath);
    return answer ? readAnswer(answer, filePath) : { format: fallbackFormat, sizeBytes: statSync(filePath).size };
  } catch (error) {
    return { format: fallbackFormat, error: (error as Error).message };
  }
}

/** "30000/1001" as 29.97. */
export function parseFraction(text?: string | null): number | null {
  if (!text) return null;
  const [numerator, denominator] = text.split("/");
  if (denominator === undefined) return toNumber(text);
  // "0/0" gives NaN and "1/0" gives Infinity; both end as null. 30000/1001 is 29.97003, which the
  // rounding to hundredths makes 29.97.
  const value = Number(numerator) / Number(denominator);
  return Number.isFinite(value) ? Math.round(value * 100) / 100 : null;
}

function probe(filePath: string): string | null {
  const options = ["-v", "quiet", "-print_format", "json", "-show_format", "-show_streams"];
  // No shell is involved, so a path with spaces needs no quoting. A program that is missing or
  // gets killed shows up as a null status, not as an exception.
  const { status, stdout } = spawnSync("ffprobe", [...options, filePath], {
    env: environmentForOutsidePrograms(),
    encoding: "utf8",
    timeout: PROBE_TIMEOUT_MS,
    killSignal: "SIGKILL", // a milder one could be ignored, and the thread would go on waiting
    maxBuffer: MAX_PROBE_BYTES,
    windowsHide: true,
  });
  // Empty output becomes null as well, so JSON.parse doesn't get an empty string.
  return status === 0 ? stdout || null : null;
}

interface ProbeAnswer {
  format?: Record<string, unknown>;
  streams?: Record<string, unknown>[];
}

function readAnswer(answer: string, filePath: string): Properties {
  const { format = {}, streams = [] } = JSON.parse(answer) as ProbeAnswer;
  // Without such a stream the empty object leaves its fields undefined, and they come out as null.
  const video = streams.find((stream) => stream.codec_type === "video") ?? {};
  const audio = streams.find((stream) => stream.codec_type === "audio") ?? {};
  return {
    format: formatByName(filePath),
    duration: toNumber(format.duration),
    bitrate: toNumber(format.bit_rate),
    sizeBytes: toNumber(format.size),
    width: toNumber(video.width),
    height: toNumber(video.height),
    fps: parseFraction(video.r_frame_rate as string) || null,
    videoCodec: video.codec_name || null,
    sampleRate: toNumber(audio.sample_rate),
    channels: toNumber(audio.channels),
    audioCodec: audio.codec_name || null,
  };
}

/** Zero tells as little as a missing or an unreadable value. */
function toNumber(value: unknown): number | null {
  // Takes numbers and numeric strings alike: "48000" gives 48000, and undefined is read as the
  // text "undefined", then NaN, then null.
  return Number.parseFloat(String(value)) || null;
}
