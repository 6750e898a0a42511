// How long the longest frame takes while a mesh of two million triangles opens and turns, and whether opening 200
// models one after another makes the page's memory grow.
// Run after a build: CHROMIUM_PATH=/usr/bin/chromium node bench/viewer.mjs
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import express from "express";
import { chromium } from "playwright-core";
import { build } from "vite";
import { writeBinaryStl } from "../dist/server/formats/stl-writer.js";

const LARGE_SIDE = 1001; // points along each side of the surface, which gives two million triangles
/**
 * 150 × 150 squares of two triangles: 45,000 for each small model.
 */
const SMALL_SIDE = 151;
const MODELS = 200;

const folder = mkdtempSync(join(tmpdir(), "plivora-bench-"));
/**
 * Port 0 lets the system choose a free port, which is read from the server's address once the page
 * is to be opened.
 */
const server = express().use("/downloads", express.static(folder)).listen(0, "127.0.0.1");
/**
 * Declared outside the try, so that the cleanup can reach it; it is still undefined if the build
 * or the launch fails.
 */
let browser;
try {
  writeFileSync(join(folder, "large.stl"), writeBinaryStl(wavySurface(LARGE_SIDE)));
  for (const name of ["a", "b"]) writeFileSync(join(folder, `${name}.stl`), writeBinaryStl(wavySurface(SMALL_SIDE)));
  // The page is built into the folder that is already served, so page and models come from the
  // same origin.
  await build({ configFile: "e2e/viewer-page.config.mjs", build: { outDir: join(folder, "viewer") } });
  browser = await chromium.launch({ executablePath: process.env.CHROMIUM_PATH || undefined });
  const page = await browser.newPage({ viewport: { width: 1440, height: 900 } });
  await page.goto(`http://127.0.0.1:${server.address().port}/downloads/viewer/index.html`);
  await page.waitForFunction(() => window.viewer);
  // A small model goes first, so that what the page does only once, for its first model, stays out
  // of the times of the large one.
  await page.evaluate(() => window.viewer.open("/downloads/a.stl"));

  // Playwright sends the function to the page as source text. It can use only its argument and
  // what the page has, none of this module's constants or imports.
  const opening = await page.evaluate(openAndTurn, "/downloads/large.stl");
  console.log(`\n${(2 * (LARGE_SIDE - 1) ** 2).toLocaleString("en")} triangles`);
  console.log(`seen after ${opening.openedMs} ms; longest frame until then ${opening.longestMs} ms`);
  console.log(`turning: ${opening.turnFrames} frames in 2 s, the longest ${opening.longestTurnMs} ms`);

  const session = await browser.newBrowserCDPSession();
  // Measures at 0, 50, 100, 150 and 200 models; the round at 0 opens nothing and gives the
  // starting value.
  for (let opened = 0; opened <= MODELS; opened += MODELS / 4) {
    if (opened > 0) await page.evaluate(openMany, MODELS / 4);
    // Garbage that merely hasn't been collected yet would otherwise look like growth.
    await page.requestGC();
    console.log(`${opened} models opened: ${await memoryOf(session)}`);
  }
} finally {
  await browser?.close();
  server.close();
  rmSync(folder, { recursive: true, force: true });
}

function wavySurface(side) {
  const verts = [];
  const tris = [];
  for (let y = 0; y < side; y++) {
    for (let x = 0; x < side; x++) {
      verts.push((x / side) * 100, (y / side) * 100, 8 * Math.sin((x / side) * 20) * Math.cos((y / side) * 14));
      // Each point closes the square behind it, so the first row and column have none. With a side
      // of 1001, the point at x = 1, y = 1 is number 1002 and gives the triangles 0, 1, 1002 and
      // 0, 1002, 1001.
      if (x === 0 || y === 0) continue;
      const corner = y * side + x;
      tris.push(corner - side - 1, corner - side, corner, corner - side - 1, corner, corner - 1);
    }
  }
  return { verts, tris };
}

/** In the page. */
async function openAndTurn(url) {
  const nextFrame = () => new Promise((done) => requestAnimationFrame(done));
  const start = performance.now();
  let isOpen = false;
  // Not awaited, so that the loop below can count frames while the model is still loading.
  window.viewer.open(url).then((outcome) => {
    if (outcome !== "loaded") throw new Error(outcome);
    isOpen = true;
  });
  let longestMs = 0;
  let last = await nextFrame();
  // Work that blocks the page shows up as a long gap between two frames: 300 ms of it make one gap
  // of at least 300 ms. The loop goes on for two frames after the viewer reports the model as
  // loaded.
  for (let framesAfter = 0; framesAfter < 2; ) {
    const now = await nextFrame();
    longestMs = Math.max(longestMs, now - last);
    last = now;
    if (isOpen) framesAfter++; // the first picture of the model belongs to its opening
  }
  const openedMs = last - start;

  const canvas = document.getElementById("viewer-canvas");
  const { left, top } = canvas.getBoundingClientRect();
  const send = (type, x) => {
    const place = { clientX: left + x, clientY: top + 100, pointerId: 1, pointerType: "mouse", isPrimary: true };
    canvas.dispatchEvent(new PointerEvent(type, { ...place, button: 0, buttons: 1, bubbles: true }));
  };
  // The browser knows no active pointer for events made by a script, and capturing one would
  // throw; these empty functions hide the real methods on this canvas.
  canvas.setPointerCapture = () => {};
  canvas.releasePointerCapture = () => {};
  let longestTurnMs = 0;
  let turnFrames = 0;
  send("pointerdown", 50);
  // Goes on from the last frame of the opening, so no gap between the two is lost. The pointer
  // moves one pixel a frame, from 50 to 249, then jumps back to 50.
  for (const turnStart = last; last - turnStart < 2000; turnFrames++) {
    send("pointermove", 50 + (turnFrames % 200));
    const now = await nextFrame();
    longestTurnMs = Math.max(longestTurnMs, now - last);
    last = now;
  }
  send("pointerup", 50);
  const round = Math.round;
  return { openedMs: round(openedMs), longestMs: round(longestMs), turnFrames, longestTurnMs: round(longestTurnMs) };
}

/** In the page. */
async function openMany(count) {
  for (let i = 0; i < count; i++) {
    // Takes b and a in turn, so that no model is followed by itself. The count is even, so this
    // also holds from one batch to the next.
    await window.viewer.open(`/downloads/${i % 2 ? "a" : "b"}.stl`);
    // The timeout set inside the frame's callback lets that frame finish before the next model is
    // opened.
    await new Promise((done) => requestAnimationFrame(() => setTimeout(done)));
  }
}

/** What the page's process and the graphics card's hold, as Linux tells it. */
async function memoryOf(session) {
  const { processInfo } = await session.send("SystemInfo.getProcessInfo");
  // There can be several processes of one type; the largest stands for them.
  const megabytes = (type) =>
    Math.max(...processInfo.filter((process) => process.type === type).map(({ id }) => residentMegabytes(id)));
  return `page ${megabytes("renderer")} MB, graphics ${megabytes("GPU")} MB`;
}

function residentMegabytes(processId) {
  // The ids that the browser reports are those of the system, so /proc has an entry for each while
  // it runs. VmRSS is given in kilobytes.
  const [, kilobytes] = /VmRSS:\s*(\d+)/.exec(readFileSync(`/proc/${processId}/status`, "utf8"));
  return Math.round(kilobytes / 1000);
}
