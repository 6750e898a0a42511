// How soon the first cards of 50,000 assets stand, and how long the longest frame takes while one scrolls through them.
// Run after a build: CHROMIUM_PATH=/usr/bin/chromium node bench/library-view.mjs
import { mkdirSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { chromium } from "playwright-core";
import sharp from "sharp";
import { startServer } from "../dist/server/server.js";
import { createSampleLibrary } from "./sample-library.mjs";

const ASSETS = 50_000;
const COVERS = 24;
const RUNS = 5;
const SCROLL_MS = 6000;

const dataDir = mkdtempSync(join(tmpdir(), "plivora-bench-"));
let server;
let browser;
try {
  // The covers are an argument and are awaited first, so their files exist before the library that
  // gets their names is made.
  await createSampleLibrary(dataDir, { assets: ASSETS, covers: await drawCovers() });
  server = await startServer({ port: Number(process.env.PORT) || 3972, dataDir, noAutoOpen: "1" });
  browser = await chromium.launch({ executablePath: process.env.CHROMIUM_PATH || undefined });
  const page = await browser.newPage({ viewport: { width: 1440, height: 900 } });
  // Runs anew at each page.goto, before the page's own scripts, so every opening gets a fresh
  // promise. The function is sent to the browser as text and can't use variables of this module.
  await page.addInitScript(watchCards);

  const openings = [];
  for (let run = 0; run < RUNS; run++) {
    await page.goto(server.address);
    // The evaluation waits for the promise in the page, whose value counts from the start of that
    // navigation.
    openings.push(await page.evaluate(() => window.firstCardsMs));
  }
  console.log(`\n${ASSETS} assets`);
  console.log(`first cards after ${openings.map((ms) => ms.toFixed(0)).join(", ")} ms`);
  for (const pxPerFrame of [40, 400]) {
    const { frames, longestMs, loaded } = await page.evaluate(scrollAlong, { pxPerFrame, forMs: SCROLL_MS });
    const usual = `${frames} frames in ${SCROLL_MS / 1000} s`;
    console.log(`scrolling ${pxPerFrame} px a frame: longest frame ${longestMs.toFixed(0)} ms, ${usual}, ${loaded}`);
  }
} finally {
  // Either may still be undefined if an earlier step has failed. The folder goes last, after the
  // server has been stopped.
  await browser?.close();
  await server?.stop();
  rmSync(dataDir, { recursive: true, force: true });
}

async function drawCovers() {
  mkdirSync(join(dataDir, "covers"));
  const names = Array.from({ length: COVERS }, (_, index) => `cover-${index}.webp`);
  const draw = (name, index) => {
    // Spreads the hues evenly: 24 covers lie 15 degrees apart, so index 6 gets 90.
    const background = `hsl(${(index * 360) / COVERS}, 60%, 60%)`;
    const image = sharp({ create: { width: 800, height: 600, channels: 3, background } });
    return image.webp().toFile(join(dataDir, "covers", name));
  };
  await Promise.all(names.map(draw));
  return names;
}

/** In the page, before anything else of it. */
function watchCards() {
  localStorage.setItem("plivora.privacy-notice.v1", "accepted");
  window.firstCardsMs = new Promise((done) => {
    // Looks once a frame until a card is there. The callback of the following frame still runs
    // before that frame is painted; the timeout inside it moves the reading behind that work.
    const look = () =>
      document.querySelector(".asset-card")
        ? requestAnimationFrame(() => setTimeout(() => done(performance.now())))
        : requestAnimationFrame(look);
    look();
  });
}

/** In the page. */
async function scrollAlong({ pxPerFrame, forMs }) {
  const scroller = document.getElementById("library-scroll-region");
  const nextFrame = () => new Promise((done) => requestAnimationFrame(done));
  scroller.scrollTop = 0;
  // The promise yields the timestamp of the frame, so the difference between two neighbours is the
  // length of a frame, and the time limit is measured on the same clock.
  const start = await nextFrame();
  let frames = 0;
  let longestMs = 0;
  let last = start;
  while (last - start < forMs) {
    // The browser stops scrollTop at the end of the content, so the position read back at the end
    // is the distance really covered, not frames times pixels.
    scroller.scrollTop += pxPerFrame;
    const now = await nextFrame();
    longestMs = Math.max(longestMs, now - last);
    last = now;
    frames++;
  }
  return { frames, longestMs, loaded: `as far as ${Math.round(scroller.scrollTop).toLocaleString("en")} px` };
}
