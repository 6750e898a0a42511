import { expect, test } from "vitest";
import { typedAddress } from "./typed-address.ts";

const typed = {
  "benchy boat": "https://www.google.com/search?q=benchy%20boat",
  localhost: "https://www.google.com/search?q=localhost",
  " models.example ": "https://models.example/",
  "HTTP://models.example/a?b#c": "http://models.example/a?b#c",
  "ftp://models.example/": null,
  "models.example:8080": null, // reads as a scheme
  "https://me:secret@models.example/": null,
  "https://": null,
};
for (const [text, address] of Object.entries(typed)) {
  test(`"${text}" leads to ${address}`, () => {
    expect(typedAddress(text)).toBe(address);
  });
}
