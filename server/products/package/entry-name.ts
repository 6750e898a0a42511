import { refusePackage } from "./package-refusal.ts";

/** The name of an entry with forward slashes. One that leads out of the package, or nowhere, refuses the package. */
export function normalizeArchiveEntryName(storedName: string): string {
  const name = storedName.replaceAll("\\", "/").replace(/^\.\//, "");
  if (name === "" || /^(?:\/|[a-z]:\/)/i.test(name)) {
    throw unsafePath("ProductPack contains an invalid absolute entry path.", storedName);
  }
  if (name.split("/").some((segment) => segment === "" || segment === "..")) {
    throw unsafePath("ProductPack contains an unsafe entry path.", storedName);
  }
  return name;
}

const unsafePath = (message: string, entryName: string) =>
  refusePackage("PRODUCTPACK_UNSAFE_PATH", message, { entryName });
