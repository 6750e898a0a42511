import { expect, test } from "vitest";
import { explainRefusal } from "./start-refusal.ts";

const refusals: [Error, string | null][] = [
  [new Error("ERR_DB_INTEGRITY_CHECK"), "/data/plivora.db .* /data/backups$"],
  [Object.assign(new Error("busy"), { code: "DESKTOP_SINGLE_INSTANCE_REJECTED" }), "/data .*"],
  [Object.assign(new Error("database is locked"), { code: "SQLITE_BUSY" }), "/data/plivora.db: database is locked$"],
  [Object.assign(new Error("The covers folder can't be used"), { code: "EACCES" }), "The covers folder can't be used$"],
  [Object.assign(new Error("no disk"), { code: "ENOENT", setting: "downloadsDir" }), 'no disk\n.* "".*downloadsDir$'],
  [Object.assign(new Error("in use"), { code: "EADDRINUSE" }), "in use\n.* PORT.*$"],
  [new TypeError("a fault of ours"), null],
];
test.each(refusals)("the terminal says why a start is refused: %s", (error, sentence) => {
  const explained = explainRefusal(error, "/data");
  if (sentence === null) expect(explained).toBeNull();
  else expect(explained).toMatch(new RegExp(`^Plivora .*${sentence}`));
});
