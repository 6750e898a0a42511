/*
 * Checks that reading an address built by archiveAddress gives the member back, even with "::" in
 * folder, archive and entry names or an archive without a .zip ending.
 */
import { expect, test } from "vitest";
import { archiveAddress, readArchiveAddress } from "./archive-address.ts";

const MEMBERS = [
  { archivePath: "/in/dragon.zip", entryName: "parts/wing.stl" },
  { archivePath: "/in/a::b/Two::Colons.ZIP", entryName: "c::d.stl" },
  { archivePath: "/in/renamed.download", entryName: "wing.stl" },
];
for (const member of MEMBERS) {
  test(`${member.entryName} is found again in ${member.archivePath}`, () => {
    expect(readArchiveAddress(archiveAddress(member))).toEqual(member);
  });
}
