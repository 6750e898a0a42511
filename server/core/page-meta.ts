/** The title and the picture that a web page gives for links to it. */
export function parseMeta(html: string): { title: string | null; image: string | null } {
  const tags = html.match(/<meta\s[^>]*>/gi) ?? [];
  const contentOf = (property: string) => {
    const tag = tags.find((one) => attribute(one, "property") === property && attribute(one, "content"));
    return tag ? attribute(tag, "content") : null;
  };
  return { title: contentOf("og:title"), image: contentOf("og:image") };
}

function attribute(tag: string, name: string): string | null {
  const [, , value = null] = new RegExp(`\\s${name}\\s*=\\s*(["'])(.*?)\\1`, "is").exec(tag) ?? [];
  return value;
}
