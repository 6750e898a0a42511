import { expect, test } from "vitest";
import { processorSeconds } from "../../testing/processor-time.ts";
import { redactDiagnosticText } from "./diagnostic-redaction.ts";

const texts = [
  ["GET https://user:pw@site.example/a?token=1#x failed", "GET https://site.example/a failed"],
  ["bad proxy http://[broken", "bad proxy [redacted-url]"],
  ["sent bearer abc.def, twice", "sent Bearer [redacted], twice"],
  ['{"api_key": "abc def", "size": 3}', '{"api_key": [redacted], "size": 3}'],
  ["mySecret=abc; PASSWORD : 'a b'", "mySecret=[redacted]; PASSWORD : [redacted]"],
  ["C:\\Users\\Ada Lovelace\\a.stl and /home/ada/a.stl", "C:\\Users\\[user]\\a.stl and /home/[user]/a.stl"],
  ["Authorization: Basic YWRhOnB3 was refused", "Authorization: [redacted] was refused"],
  ["authorization=PluginSession abc", "authorization=[redacted]"],
  ["Set-Cookie: a=1; sid=xyz; Path=/, then b", "Set-Cookie: [redacted], then b"],
  ['{"password":"a\\"b","size":3}', '{"password":[redacted],"size":3}'],
  ['open "C:\\\\Users\\\\Ada\\\\a.stl"', 'open "C:\\\\Users\\\\[user]\\\\a.stl"'],
  ["open '/media/ada/Disk/a.stl'", "open '/media/[user]/Disk/a.stl'"],
  ["file:///run/media/ada/Disk/a.stl", "file:///run/media/[user]/Disk/a.stl"],
  ["https://site.example/media/a.png failed", "https://site.example/media/a.png failed"],
  [undefined, ""],
] as const;
for (const [text, redacted] of texts) {
  test(`a diagnostic text "${text}" is told as "${redacted}"`, () => {
    expect(redactDiagnosticText(text)).toBe(redacted);
  });
}

test.each(["a.", "cookie="])("a long text of %j is told as quickly as any other", async (piece) => {
  const text = piece.repeat(200_000 / piece.length);
  expect(await processorSeconds(() => redactDiagnosticText(text))).toBeLessThan(1);
});
