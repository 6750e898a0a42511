import { expect, test } from "vitest";
import { ApiError } from "./api.ts";
import { failureReason } from "./failure-reason.ts";

const messages = [
  ["ENOTDIR: not a directory, mkdir '/home/ann/Plivora/downloads/a'", "not a directory"],
  ["EXDEV: cross-device link not permitted, rename '/a, b/c' -> '/d'", "cross-device link not permitted"],
  ["ENOSPC: no space left on device, write", "The disk is full. Make room, then try again."],
  [
    "Invalid import contract: items may contain at most 10000 units.",
    "There is too much in this folder for one import. Choose some of its subfolders instead.",
  ],
  ["Folder not found, check 'path'", "Folder not found, check 'path'"],
];
for (const [message, reason] of messages) {
  test(`"${message}" is told as "${reason}"`, () => {
    expect(failureReason(new ApiError("/api/assets/import", 502, { error: message }))).toBe(reason);
  });
}
