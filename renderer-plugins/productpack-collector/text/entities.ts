/** The characters that a page has written as references, such as "&euro;" and "&#8217;". What is unknown stays. */
export function decodeEntities(text: string): string {
  if (!text.includes("&")) return text;
  // This one first, so that text that was encoded twice becomes plain, too.
  return text
    .replaceAll("&amp;", "&")
    .replace(REFERENCE, (written, hex, decimal, name) =>
      name ? (NAMED.get(name) ?? written) : (characterOf(hex ? Number.parseInt(hex, 16) : Number(decimal)) ?? written),
    );
}

const REFERENCE = /&(?:#x([0-9a-f]{1,6})|#(\d{1,7})|([a-z][a-z0-9]{1,7}));/gi;

/** Those of Latin-1 in the order of their characters, from the no-break space on. */
const LATIN = `nbsp iexcl cent pound curren yen brvbar sect uml copy ordf laquo not shy reg macr deg plusmn sup2 sup3 acute
  micro para middot cedil sup1 ordm raquo frac14 frac12 frac34 iquest Agrave Aacute Acirc Atilde Auml Aring AElig Ccedil
  Egrave Eacute Ecirc Euml Igrave Iacute Icirc Iuml ETH Ntilde Ograve Oacute Ocirc Otilde Ouml times Oslash Ugrave Uacute
  Ucirc Uuml Yacute THORN szlig agrave aacute acirc atilde auml aring aelig ccedil egrave eacute ecirc euml igrave iacute
  icirc iuml eth ntilde ograve oacute ocirc otilde ouml divide oslash ugrave uacute ucirc uuml yacute thorn yuml`;
const OTHERS = {
  ...{ lt: "<", gt: ">", quot: '"', apos: "'", euro: "€", trade: "™", hellip: "…", bull: "•", minus: "−" },
  ...{ ndash: "–", mdash: "—", ensp: "\u2002", emsp: "\u2003", thinsp: "\u2009" },
  ...{ lsquo: "‘", rsquo: "’", sbquo: "‚", ldquo: "“", rdquo: "”", bdquo: "„", lsaquo: "‹", rsaquo: "›" },
  ...{ OElig: "Œ", oelig: "œ", Scaron: "Š", scaron: "š", Yuml: "Ÿ", prime: "′", Prime: "″" },
};
const NAMED = new Map([
  ...LATIN.split(/\s+/).map((name, index) => [name, String.fromCharCode(0xa0 + index)] as const),
  ...Object.entries(OTHERS),
]);

/** What pages mean by the numbers from 0x80 on, which are no characters: those of Windows. */
const WINDOWS = "€ ‚ƒ„…†‡ˆ‰Š‹Œ Ž  ‘’“”•–—˜™š›œ žŸ";

/** Undefined for a number that no character has. */
function characterOf(code: number): string | undefined {
  if (code >= 0x80 && code < 0xa0) return WINDOWS[code - 0x80]?.trim() || undefined;
  const isCharacter = code > 0 && code <= 0x10ffff && !(code >= 0xd800 && code < 0xe000);
  return isCharacter ? String.fromCodePoint(code) : undefined;
}
