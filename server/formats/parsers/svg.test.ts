/*
 * Passes small drawings to parseSvg and checks the verdicts. One drawing gathers the harmless
 * peculiarities that must be read correctly, then come references that only cause a warning,
 * constructs that cause a refusal with a certain reason, and long hostile repetitions that must
 * not take long.
 */
import { expect, test } from "vitest";
import { parseSvg } from "./svg.ts";

/**
 * The cast only satisfies the overloads of Buffer.from. Buffers must pass unchanged, since one
 * case holds bytes that are not UTF-8.
 */
const parse = (text: string | Buffer) => parseSvg(Buffer.from(text as string));

test("a drawing tells its size and what it is made of", () => {
  // Several parts are here to mislead: a path in a comment, a ">" inside CDATA, stroke-width ahead
  // of width, single quotes, and a comma in the view box. The references to "#red" and to data:
  // stay within the file and must not warn.
  const drawing = `<?xml version="1.0"?>
    <!-- <path> that isn't drawn -->
    <svg xmlns="http://www.w3.org/2000/svg" stroke-width="3" width="10mm" height='100%' viewBox="0,0 20 10.5">
      <style><![CDATA[ path { fill: url(#red) } a > b { } ]]></style>
      <g inkscape:groupmode="layer"><path d=""/><path d=""></path></g>
      <g inkscape:groupmode="layer"><text>a &lt; b</text><image href="data:image/png;base64,AA" /></g>
    </svg>`;
  // One path closes itself and one has a closing tag, which must not be counted again; with the
  // commented one left out that makes two.
  expect(parse(drawing)).toMatchObject({
    isAccepted: true,
    warnings: [],
    properties: {
      format: "SVG",
      viewBox: { minX: 0, minY: 0, width: 20, height: 10.5 },
      width: { value: 10, unit: "mm" },
      height: { value: 100, unit: "%" },
      layerCount: 2,
      pathCount: 2,
      textCount: 1,
      imageCount: 1,
    },
  });
  // A length that can't be read gives null and doesn't refuse the drawing.
  expect(parse('<svg width="auto"/>')).toMatchObject({ properties: { width: null, height: null, viewBox: null } });
});

/**
 * The four ways to refer outside: a link, an import, a quoted url with spaces around it, and a
 * style attribute.
 */
const outside = [
  '<svg><image href="https://example.org/a.png"/></svg>',
  '<svg><style>@import "a.css";</style></svg>',
  "<svg><style>a { fill: url( 'a.svg#b' ) }</style></svg>",
  '<svg><g style="fill: url(a.svg)"/></svg>',
];
for (const drawing of outside) {
  test(`${drawing} refers to something outside`, () => {
    expect(parse(drawing)).toMatchObject({ isAccepted: true, warnings: ["external_resource_reference"] });
  });
}

/**
 * The cases about amounts lie just past their limits: 10,000 groups and the root make 10,001 tags,
 * and there are 50,001 attributes and 524,289 characters. The handler right behind a value has no
 * space before it, so it passes the first pattern and must be caught among the attributes.
 */
const refusals: [what: string, content: string | Buffer, reason: string][] = [
  ["another encoding", Buffer.from("<svg>\xfc</svg>", "latin1"), "svg_utf8_invalid"],
  ["a script", "<svg><script/></svg>", "svg_forbidden_construct"],
  ["an event handler", "<svg\nonload = 'x'/>", "svg_forbidden_construct"],
  ["an event handler right behind a value", "<svg id=''onload='x'/>", "svg_forbidden_construct"],
  ["an entity", "<!DOCTYPE svg [<!ENTITY a 'a'>]><svg/>", "svg_forbidden_construct"],
  ["another root", "<html><svg/></html>", "svg_structure_invalid"],
  ["too many elements", `<svg>${"<g/>".repeat(10_000)}</svg>`, "svg_structure_invalid"],
  ["elements closed out of turn", "<svg><g></svg>", "svg_nesting_invalid"],
  ["elements left open", "<svg><g></g>", "svg_text_or_nesting_invalid"],
  ["too many attributes", `<svg ${"a='' ".repeat(50_001)}/>`, "svg_attribute_limit"],
  ["too much text", `<svg>${"a".repeat(524_289)}</svg>`, "svg_text_or_nesting_invalid"],
  ["a view box of three numbers", "<svg viewBox='0 0 10'/>", "svg_viewbox_invalid"],
];
for (const [what, content, reason] of refusals) {
  test(`a drawing with ${what} is refused`, () => {
    expect(parse(content)).toMatchObject({ isAccepted: false, reason });
  });
}

// None of these pieces is ever completed, so a search that tries again from each one would run
// through the rest of the text every time.
for (const piece of ["<a", "<!--", "a", 'a="', "<style>", " on"]) {
  test(`eight megabytes of ${piece} are looked through in one go`, () => {
    const start = performance.now();
    // repeat drops the fraction when the length doesn't divide evenly. The verdict is ignored, as
    // only the time matters.
    parse(`<svg ${piece.repeat((8 * 1024 * 1024) / piece.length)}`);
    expect(performance.now() - start).toBeLessThan(30_000);
  });
}
