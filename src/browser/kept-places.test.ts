/*
 * Checks the kept bookmarks and the web history through their public functions, with localStorage
 * as the only state between calls. It is emptied before each test, so each starts from the usual
 * sites and an empty history.
 */
import { beforeEach, expect, test } from "vitest";
import { addBookmark, loadBookmarks, migrateQuickSites, removeBookmark, resetBookmarks } from "./bookmarks.ts";
import { readWebHistory, recordWebHistory } from "./web-history.ts";

beforeEach(() => localStorage.clear());

const names = () => loadBookmarks().map(({ name }) => name);

test("the usual sites are there until the user changes them", () => {
  expect(names()).toEqual(["MakerWorld", "Cults3D", "Thingiverse", "Printables"]);
  // Reading the usual sites must not store them; the key appears only with a change.
  expect(localStorage.getItem("qv-bookmarks")).toBeNull();
  removeBookmark("cults3d");
  addBookmark(" Mine ", " mine.example ");
  addBookmark("Old", "HTTP://old.example", "🐙");
  expect(names()).toEqual(["MakerWorld", "Thingiverse", "Printables", "Mine", "Old"]);
  // Spaces around the input are cut and a missing scheme becomes https. An address with a scheme,
  // even in capitals, stays as typed.
  expect(loadBookmarks().slice(-2)).toMatchObject([
    { url: "https://mine.example", icon: "🌐" },
    { url: "HTTP://old.example", icon: "🐙" },
  ]);
  resetBookmarks();
  expect(names()).toHaveLength(4);
});

test("sites that an older version kept are taken over once, and unreadable ones do no harm", () => {
  const known = { id: "a", name: "Known", url: "https://www.printables.com/", icon: "" };
  const sites = [known, { ...known, name: "New", url: "https://new.example" }, null];
  localStorage.setItem("qv-quick-sites", JSON.stringify(sites));
  migrateQuickSites();
  migrateQuickSites();
  // Known and the null entry must add nothing, and the second call must not add New again.
  expect(names().slice(4)).toEqual(["New"]);
  localStorage.setItem("qv-quick-sites", "[");
  localStorage.setItem("qv-bookmarks", "{");
  migrateQuickSites();
  expect([names().length, localStorage.getItem("qv-quick-sites")]).toEqual([4, null]);
});

test("the history holds each page once, the last visit first, and forgets the oldest", () => {
  // This makes 51 visits, numbered 0 to 50, which is one more than the history holds, so page 0
  // drops out. The later visit to page 7 moves it to the front under its new title, and
  // about:blank must leave no entry.
  for (let page = 0; page <= 50; page++) recordWebHistory(`https://a.example/${page}`, `Page ${page}`);
  recordWebHistory("https://a.example/7", "Seven");
  recordWebHistory("about:blank", "");
  const history = readWebHistory();
  expect(history).toHaveLength(50);
  expect(history.slice(0, 2).map(({ title }) => title)).toEqual(["Seven", "Page 50"]);
  expect(history.some(({ title }) => title === "Page 0")).toBe(false);
});
