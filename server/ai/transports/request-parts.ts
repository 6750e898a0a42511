import { type Check, exactRecord, plainRecord, suchThat, text, wholeNumber } from "../../../common/exact-record.ts";
import { type WebScheme, webAddress } from "../../../common/web-address.ts";

const headerValue = text({ pattern: /^[^\r\n]*$/ });

export const timeLimit = wholeNumber(1, 300_000);

/** Where a request goes; what stands behind a "#" would never get there. */
export function targetAddress(...schemes: readonly WebScheme[]): Check<URL> {
  return suchThat(webAddress(...schemes), ({ hash }) => hash === "");
}

/** No headers but these, with their names in small letters. */
export function headersAmong<const Name extends string>(...names: readonly Name[]) {
  const allowed = Object.fromEntries(names.map((name) => [name, headerValue])) as Record<Name, Check<string>>;
  const checkHeaders = exactRecord<object, Record<Name, string>>({}, allowed);
  return (value: unknown) => {
    const headers = Object.entries(plainRecord(value)).map(([name, header]) => [name.toLowerCase(), header]);
    return checkHeaders(Object.fromEntries(headers));
  };
}
