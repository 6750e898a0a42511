import { join } from "node:path";
import { isPlainRecord, recordOrEmpty, type UnknownRecord } from "../../../common/exact-record.ts";
import { changeRecordFile, readRecordFile, replaceRecordFile } from "../../core/record-file.ts";
import type { SecretStore } from "../../core/secret-store.ts";

/** MakerWorld has separate accounts and designs for China and for everybody else. */
export const REGIONS = ["china", "global"] as const;
export type Region = (typeof REGIONS)[number];

/** What is kept of a sign-in; an empty token stands for none. */
interface Account {
  email: string;
  /** While a code is awaited that came by e-mail. */
  pending?: boolean;
  accessToken?: string;
  refreshToken?: string;
}

export type MakerWorldAccounts = ReturnType<typeof createMakerWorldAccounts>;

const TOKENS = ["accessToken", "refreshToken"] as const;
const authSecretKey = (region: Region, token: (typeof TOKENS)[number]) => `makerworld-extension.${region}.${token}`;

export function parseRegion(value: unknown): Region {
  return value === "china" ? "china" : "global";
}

/** Keeps an account for each region: its tokens in the secret store, the rest in a file. */
export function createMakerWorldAccounts({
  DATA_DIR,
  secretStore,
}: {
  DATA_DIR: string;
  secretStore: Pick<SecretStore, "getSecret" | "setSecret" | "deleteSecret">;
}) {
  const path = join(DATA_DIR, "auth.json");
  return { readAuth, writeAuth, clearAuth };

  function readAuth(region: Region) {
    const record = readAllAuth()[region];
    if (!isPlainRecord(record)) return null;
    return {
      email: String(record.email ?? ""),
      isPending: record.pending === true,
      accessToken: secretStore.getSecret(authSecretKey(region, "accessToken")) || null,
    };
  }

  /** Takes the place of the region's former account. */
  function writeAuth(region: Region, { accessToken, refreshToken, ...account }: Account): void {
    readAllAuth(); // takes over the tokens of an older file, which would replace the new ones later
    const tokens = { accessToken, refreshToken };
    for (const name of TOKENS) {
      const token = tokens[name];
      if (token) secretStore.setSecret(authSecretKey(region, name), token);
      else forget(region, name);
    }
    changeRecordFile(path, (stored) => ({ ...withoutTokens(stored), [region]: { ...account, savedAt: Date.now() } }));
  }

  function clearAuth(regions: readonly Region[]): void {
    readAllAuth(); // takes over the tokens of an older file, which would come back later
    for (const region of regions) for (const name of TOKENS) forget(region, name);
    changeRecordFile(path, (stored) => {
      const others = Object.entries(withoutTokens(stored)).filter(([region]) => !regions.some((one) => one === region));
      return Object.fromEntries(others);
    });
  }

  function readAllAuth(): UnknownRecord {
    try {
      const stored = readRecordFile(path) ?? {};
      const accounts = withoutTokens(stored);
      if (JSON.stringify(accounts) !== JSON.stringify(stored)) replaceRecordFile(path, accounts);
      return accounts;
    } catch {
      return {}; // as good as signed out; the file stays as it is
    }
  }

  /** Older files hold tokens, the oldest those of a single account. What can't be stored safely is lost. */
  function withoutTokens(stored: UnknownRecord): UnknownRecord {
    const isSingle = stored.email && stored.region;
    const accounts = isSingle ? { [parseRegion(stored.region)]: stored } : { ...stored };
    for (const region of REGIONS) {
      if (!isPlainRecord(accounts[region])) continue;
      const { accessToken, refreshToken, ...account } = recordOrEmpty(accounts[region]);
      keep(region, "accessToken", accessToken);
      keep(region, "refreshToken", refreshToken);
      accounts[region] = account;
    }
    return accounts;
  }

  function keep(region: Region, name: (typeof TOKENS)[number], token: unknown): void {
    if (typeof token !== "string" || !token) return;
    try {
      secretStore.setSecret(authSecretKey(region, name), token);
    } catch {}
  }

  function forget(region: Region, name: (typeof TOKENS)[number]): void {
    try {
      secretStore.deleteSecret(authSecretKey(region, name));
    } catch {
      // Without a safe place there is nothing in it.
    }
  }
}
