import { chmodSync } from "node:fs";
import { join } from "node:path";
import { afterEach, expect, onTestFinished, test, vi } from "vitest";
import type { OsEncryption } from "../../../../server/core/secret-store.ts";
import { createTestFolder, putFile } from "../../../../testing/folders.ts";
import { openTestKeyring } from "../../../../testing/keyring.ts";
import { openKeyringEncryption } from "./keyring-encryption.ts";

/** A login takes its time on a busy computer. */
const options = { timeout: 300_000 };

afterEach(() => {
  vi.unstubAllEnvs();
});

test("a locked keyring keeps its key, and what it encrypted can be read once it is open again", options, async () => {
  const folder = createTestFolder();
  const logIn = async <T>(isLocked: boolean, use: (encryption: OsEncryption) => T) => {
    const logOut = await openTestKeyring(folder, { isLocked });
    try {
      return use((await openKeyringEncryption())!);
    } finally {
      await logOut();
    }
  };
  const encrypted = await logIn(false, ({ encryptString }) => encryptString("secret"));
  await logIn(true, ({ encryptString, decryptString }) => {
    expect(() => decryptString(encrypted)).toThrow("isn't at hand");
    expect(() => encryptString("another")).toThrow("wasn't opened");
  });
  expect(await logIn(false, ({ decryptString }) => decryptString(encrypted))).toBe("secret");
});

/** Stands for a keyring that tells nothing of what it holds before something is stored. */
const SECRETIVE = `#!/bin/sh
[ "$1" = store ] && touch "$0.open"
[ -e "$0.open" ] || exit 0
PATH="\${PATH#*:}" exec secret-tool "$@"
`;

test("a key that the keyring hides while it is locked is not replaced by a new one", options, async () => {
  onTestFinished(await openTestKeyring(createTestFolder()));
  const first = (await openKeyringEncryption())!.encryptString("first");

  const programs = createTestFolder();
  chmodSync(putFile(join(programs, "secret-tool"), SECRETIVE), 0o755);
  vi.stubEnv("PATH", `${programs}:${process.env.PATH}`);
  const { encryptString, decryptString } = (await openKeyringEncryption())!;
  expect(() => decryptString(first)).toThrow();
  const second = encryptString("second");
  expect([first, second].map(decryptString)).toEqual(["first", "second"]);
});

test("without a keyring there is no encryption", async () => {
  vi.stubEnv("DBUS_SESSION_BUS_ADDRESS", "unix:path=/nowhere");
  expect(await openKeyringEncryption()).toBeNull();
});
