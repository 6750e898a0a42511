import { chmodSync, existsSync, readFileSync, rmSync } from "node:fs";
import { join } from "node:path";
import { afterEach, expect, test, vi } from "vitest";
import { createTestFolder, putFile } from "../../../../testing/folders.ts";
import { openKeyEncryption } from "./key-encryption.ts";
import { keychain } from "./keychain.ts";

afterEach(() => void vi.unstubAllEnvs());

/** Plays the program of that name on a Mac, notes what others see of its calls, and takes nothing but what we need of it. */
const SECURITY = `#!/bin/sh
PATH=/usr/bin:/bin
cd "\${0%/*}"
echo "$*" >> calls
[ -e refusal ] && exit "$(cat refusal)"
case "$*" in
  "find-generic-password -s Plivora -a plivora -w")
    [ -e key ] || exit 44
    cat key ;;
  -i)
    printf 'security> '
    read -r command service name account label password key
    [ "$command $service $name $account $label $password" = "add-generic-password -s Plivora -a plivora -w" ] || exit 2
    [ -e key ] && exit 45
    echo "$key" > key ;;
  *) exit 2 ;;
esac
`;

function installKeychain() {
  const folder = createTestFolder();
  chmodSync(putFile(join(folder, "security"), SECURITY), 0o755);
  vi.stubEnv("PATH", folder);
  const pathOf = (name: string) => join(folder, name);
  return {
    read: (name: string) => readFileSync(pathOf(name), "utf8"),
    hasKey: () => existsSync(pathOf("key")),
    refuse: (exitCode: number) => void putFile(pathOf("refusal"), String(exitCode)),
    allow: () => rmSync(pathOf("refusal")),
  };
}

test("the first credential makes a key, which nobody sees and the next start finds", async () => {
  const { read, hasKey } = installKeychain();
  const [first, second] = [(await openKeyEncryption(keychain))!, (await openKeyEncryption(keychain))!];
  expect(hasKey()).toBe(false);
  const encrypted = [first.encryptString("one"), second.encryptString("two")]; // neither replaces the other's key
  const { decryptString } = (await openKeyEncryption(keychain))!;
  expect(encrypted.map(decryptString)).toEqual(["one", "two"]);
  expect(read("calls")).not.toContain(read("key").trim());
});

for (const [why, exitCode] of Object.entries({ "is locked": 36, "got a wrong password": 51, "wasn't allowed": 128 })) {
  test(`while the keychain ${why}, stored credentials rest and new ones are refused`, async () => {
    const { refuse, allow } = installKeychain();
    const encrypted = (await openKeyEncryption(keychain))!.encryptString("secret");
    refuse(exitCode);
    const { decryptString, encryptString } = (await openKeyEncryption(keychain))!;
    expect(() => decryptString(encrypted)).toThrow("isn't at hand");
    expect(() => encryptString("another")).toThrow("wasn't opened");
    allow();
    encryptString("another");
    expect(decryptString(encrypted)).toBe("secret");
  });
}

test("without a keychain there is no encryption", async () => {
  installKeychain().refuse(37);
  expect(await openKeyEncryption(keychain)).toBeNull();
  vi.stubEnv("PATH", "/nowhere");
  expect(await openKeyEncryption(keychain)).toBeNull();
});
