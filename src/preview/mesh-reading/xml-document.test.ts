import { expect, test } from "vitest";
import { parseXml } from "./xml-document.ts";

test("a document is read with its attributes, entities and plain data", () => {
  const document = parseXml(
    `<?xml version="1.0"?><!-- <no> --><a one='1 > 0' two="&lt;&#65;&#x42;&gt;"><b/><c>x &amp; y<![CDATA[ <z> ]]></c><skip><b/></skip></a>`,
    { without: "skip" },
  );
  const [root] = document.getElementsByTagName("a");
  expect([root?.getAttribute("one"), root?.getAttribute("two")]).toEqual(["1 > 0", "<AB>"]);
  expect(root?.childNodes.map((child) => child.nodeName)).toEqual(["b", "c"]);
  expect(root?.textContent).toBe("x & y <z> ");
  expect(document.querySelector('[two="<AB>"]')).toBe(root);
});

const unclosed = ["<a", "<a ", "<!--", "<?", "<![CDATA[", "<!", "</", "<a b='"];
for (const piece of unclosed) {
  test(`a document full of ${piece} that nothing closes is read at once`, () => {
    expect(parseXml(`<root>${piece.repeat(100_000)}`).childNodes.length).toBe(1);
  });
}

test("an attribute's name may have any length", () => {
  const name = "a".repeat(1_000_000);
  expect(parseXml(`<a ${name} b="1"c = '2'/>`).childNodes).toHaveLength(1);
  expect(parseXml(`<a ${name} b="1"c = '2'/>`).querySelector('[c="2"]')?.getAttribute("b")).toBe("1");
});
