import type { GLTFParser } from "three/addons/loaders/GLTFLoader.js";

/** Lets a glTF file hold its own data as addresses, which the window's rules forbid to fetch. */
export function readBuffersInside(parser: GLTFParser): void {
  const loadBuffer = parser.loadBuffer.bind(parser);
  parser.loadBuffer = async (index) => dataOfAddress(parser.json.buffers[index].uri) ?? loadBuffer(index);
}

function dataOfAddress(address = ""): ArrayBuffer | null {
  const [, encoding, data] = /^data:[^,]*?(;base64)?,(.*)$/s.exec(address) ?? [];
  if (data === undefined) return null;
  const characters = encoding ? atob(data) : unescape(data);
  return Uint8Array.from(characters, (character) => character.charCodeAt(0)).buffer;
}
