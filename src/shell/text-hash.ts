export { fnv1aHex as hashTextFnv1a } from "../../common/text-hash.ts";
