import { expect, test } from "vitest";
import { changeCells, readCsv } from "./csv-table.ts";

const textsOf = (source: string) => readCsv(source).rows.map((row) => row.map(({ text }) => text));

const files = [
  {
    source: "a,b\n1,2",
    rows: [
      ["a", "b"],
      ["1", "2"],
    ],
  },
  {
    source: "\uFEFFPart;Price\r\n007;1,5\r\n;2,5\r\n",
    rows: [
      ["Part", "Price"],
      ["007", "1,5"],
      ["", "2,5"],
    ],
  },
  { source: '"a,b";"say ""hi""\nthere"x;\n\nc', rows: [["a,b", 'say "hi"\ntherex', ""], [""], ["c"]] },
  { source: 'a\tb,c\td\n"open\td', rows: [["a", "b,c", "d"], ["open\td"]] },
  { source: "", rows: [] },
];
for (const { source, rows } of files) {
  test(`reads ${JSON.stringify(source)}, and writes it back unchanged`, () => {
    expect(textsOf(source)).toEqual(rows);
    expect(changeCells(readCsv(source), rows)).toBe(source);
  });
}

test("a changed cell leaves all others as they were written", () => {
  const table = readCsv('id;"name";price\r\n007; "x" ;1.50\r\n8\r\n');
  const texts = table.rows.map((row) => row.map(({ text }) => text));
  texts[0]![1] = "title";
  texts[1]![2] = 'a;"b"';
  texts[2]!.push("", "new", "");
  expect(changeCells(table, texts)).toBe('id;"title";price\r\n007; "x" ;"a;""b"""\r\n8;;new\r\n');
});
