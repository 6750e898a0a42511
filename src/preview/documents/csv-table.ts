/** A CSV file with the place of each cell in it, so that one can be changed without touching the others. */
export interface CsvTable {
  source: string;
  delimiter: string;
  rows: CsvCell[][];
  /** Also counts those that were left out. */
  rowCount: number;
}

interface CsvCell {
  text: string;
  start: number;
  end: number;
}

const BYTE_ORDER_MARK = "\uFEFF";
const DELIMITERS = [",", ";", "\t", "|"];
/** Any delimiter does: an open one could be taken for that of the file. */
const NEEDS_QUOTES = /["\r\n,;\t|]/;
const GUESSED_FROM_CHARACTERS = 10_000;

/** Keeps the first rows up to a limit: a long file would take many times its size. */
export function readCsv(source: string, rowLimit = Number.POSITIVE_INFINITY): CsvTable {
  const delimiter = guessDelimiter(source.slice(0, GUESSED_FROM_CHARACTERS));
  const plainText = new RegExp(`[^${delimiter}\r\n]*`, "y");
  const rows: CsvCell[][] = [];
  let rowCount = 0;
  let position = source.startsWith(BYTE_ORDER_MARK) ? 1 : 0;
  while (position < source.length) {
    const row = readRow();
    if (++rowCount <= rowLimit) rows.push(row);
    position += source.startsWith("\r\n", position) ? 2 : 1;
  }
  return { source, delimiter, rows, rowCount };

  function readRow(): CsvCell[] {
    const cells = [readCell()];
    while (source[position] === delimiter) {
      position++;
      cells.push(readCell());
    }
    return cells;
  }

  function readCell(): CsvCell {
    const start = position;
    const quoted = source[position] === '"' ? readQuoted() : "";
    plainText.lastIndex = position;
    const [plain] = plainText.exec(source)!;
    position += plain.length;
    return { text: quoted + plain, start, end: position };
  }

  /** Two quotes inside stand for one. Without an end, everything that follows belongs to it. */
  function readQuoted(): string {
    const start = position + 1;
    let end = source.indexOf('"', start);
    while (end >= 0 && source[end + 1] === '"') end = source.indexOf('"', end + 2);
    position = end < 0 ? source.length : end + 1;
    return source.slice(start, end < 0 ? undefined : end).replaceAll('""', '"');
  }
}

/** The file with other texts in some cells; every other character stays as it is. */
export function changeCells({ source, delimiter, rows }: CsvTable, texts: readonly (readonly string[])[]): string {
  let end = 0;
  const written = rows.map((row, index) => {
    const between = source.slice(end, row[0]!.start);
    end = row.at(-1)!.end;
    return between + writeRow(row, texts[index] ?? []);
  });
  return written.join("") + source.slice(end);

  function writeRow(row: readonly CsvCell[], rowTexts: readonly string[]): string {
    const known = row.map(({ text, start, end }, index) => {
      const original = source.slice(start, end);
      const edited = rowTexts[index] ?? text;
      return edited === text ? original : writeCell(edited, original.startsWith('"'));
    });
    // The table has as many columns as its longest row: what was typed into the empty ones makes the row longer.
    const added = rowTexts.slice(row.length, rowTexts.findLastIndex(Boolean) + 1);
    return [...known, ...added.map((text) => writeCell(text))].join(delimiter);
  }

  function writeCell(text: string, isQuoted = false): string {
    return isQuoted || NEEDS_QUOTES.test(text) ? `"${text.replaceAll('"', '""')}"` : text;
  }
}

/** The one that the first line with any of them has most of: below it, commas may belong to numbers. */
function guessDelimiter(beginning: string): string {
  const [line = ""] = /^.*[,;\t|].*$/m.exec(beginning.replace(/"[^"]*"/g, "")) ?? [];
  const countOf = (delimiter: string) => line.split(delimiter).length;
  return DELIMITERS.reduce((best, delimiter) => (countOf(delimiter) > countOf(best) ? delimiter : best));
}
