import { textOrEmpty } from "../../common/exact-record.ts";
import type { TabView } from "../toolkit/platform.ts";

/** What is known of the page that a download comes from. It can be anything, since the page says so itself. */
interface DownloadPage {
  title: string;
  coverUrl: string | null;
  address: string;
}

const DEADLINE_MS = 1000;

/** The address that the page gives for its picture, else that of its largest one. */
const READ_PAGE = `(() => {
  const absolute = (address) => Object.assign(document.createElement("a"), { href: address }).href;
  const names = ['[property="og:image"]', '[name="twitter:image"]', '[itemprop="image"]'];
  const meta = names.map((name) => document.querySelector("meta" + name)).find(Boolean);
  const area = (picture) => picture.naturalWidth * picture.naturalHeight;
  const [largest] = [...document.images]
    .filter(({ naturalWidth, naturalHeight }) => naturalWidth > 200 && naturalHeight > 200)
    .sort((one, other) => area(other) - area(one));
  const coverUrl = meta ? meta.content && absolute(meta.content) : largest?.src;
  return { title: document.title, coverUrl, address: location.href };
})()`;

/** Never fails: a page that doesn't answer in time has no title and no picture. */
export async function readDownloadPage(tab: TabView | null): Promise<DownloadPage> {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const deadline = new Promise((resolve) => {
    timer = setTimeout(resolve, DEADLINE_MS);
  });
  const answer = await Promise.race([tab?.read(READ_PAGE).catch(() => null), deadline]);
  clearTimeout(timer);
  const { title, coverUrl, address } = Object(answer);
  return { title: textOrEmpty(title), coverUrl: textOrEmpty(coverUrl) || null, address: textOrEmpty(address) };
}
