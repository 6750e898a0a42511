import { nameIsOneOf } from "../../../common/exact-record.ts";
import type { CopyRules } from "../../../common/plain-copy.ts";

const LIMITS: CopyRules = {
  maxDepth: 16,
  maxValues: 10_000,
  maxMembers: 256,
  maxItems: 1_000,
  maxTextBytes: 262_144,
};

/** Who works where and how is the server's business; a task or a result that names it is refused. */
const SERVER_BUSINESS = `
  identity principal scope tenant tenantid workspace workspaceid provider providerid model endpoint credential credentials
  apikey token authorization header headers cookie transport retry timeout callback policy implementation runtime result
  proto prototype constructor
`;

/** For a whole task and for its result. */
export const TASK_RULES: CopyRules = { ...LIMITS, isForbidden: nameIsOneOf(`${SERVER_BUSINESS} actor metadata`) };

/** For what one step is given, and for what it answers. */
export const STEP_RULES: CopyRules = {
  ...LIMITS,
  maxAllTextBytes: 1_048_576,
  isForbidden: nameIsOneOf(`${SERVER_BUSINESS} accesstoken refreshtoken password secret privatekey bearer cookies`),
};
