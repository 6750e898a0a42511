import { afterEach, beforeEach, expect, test, vi } from "vitest";

const load = async ({ stored, browser }: { stored?: string; browser: string }) => {
  vi.resetModules();
  if (stored) localStorage.setItem("qv-lang", stored);
  vi.spyOn(navigator, "language", "get").mockReturnValue(browser);
  return import("./i18n.ts");
};
beforeEach(() => localStorage.clear());
afterEach(() => vi.restoreAllMocks());

const choices = [
  { stored: "zh", browser: "en-GB", language: "zh" },
  { stored: "fr", browser: "zh-TW", language: "zh" },
  { browser: "de", language: "en" },
  { browser: "", language: "en" },
];
for (const { language, ...given } of choices) {
  test(`${JSON.stringify(given)} speaks ${language}`, async () => {
    const { currentLanguage } = await load(given);
    expect(currentLanguage()).toBe(language);
  });
}

test("a message from the server is translated, whatever form it has", async () => {
  const { tField } = await load({ browser: "en" });
  const message = { key: "admin.fixedArchivePaths", args: [3] };
  expect(tField(message)).toBe("Fixed 3 archivePath records");
  expect(tField(JSON.stringify(message))).toBe("Fixed 3 archivePath records");
  expect(tField({ key: "constructor" })).toBe("constructor");
  expect(["plain", "[1]", "12", null].map(tField)).toEqual(["plain", "[1]", "12", ""]);
});

test("a change of the language refills the document before it is announced", async () => {
  const { setLanguage, translate } = await load({ browser: "en" });
  document.body.innerHTML = `<b data-i18n="common.save">x</b><input data-i18n-placeholder="common.save">
    <select id="lang-select"><option>en</option><option>zh</option></select>`;
  const heard: unknown[] = [];
  const stop = window.__qvI18n.onLangChanged(({ detail }) =>
    heard.push(detail.lang, document.body.textContent?.trim()),
  );
  setLanguage("zh");
  stop();
  stop();
  setLanguage("en");
  expect(heard).toEqual(["zh", expect.stringContaining("保存")]);
  expect(document.querySelector("input")?.placeholder).toBe(translate("common.save"));
  expect([document.documentElement.lang, document.title, localStorage.getItem("qv-lang")]).toEqual([
    "en",
    "Plivora",
    "en",
  ]);
});
