import type { CloudRecord, MakerWorld, Region } from "../makerworld.ts";

/** Where the cloud signs people in and sends them codes. */
export const userServicePath = (operation: string) => `/v1/user-service/user/${operation}`;

/** Asks once and without an account: a code that is sent or tried twice is of no use. */
export function askUserService(
  plugin: MakerWorld,
  region: Region,
  operation: string,
  body: object,
): Promise<CloudRecord> {
  return plugin._bambuJson(userServicePath(operation), { region, method: "POST", body, auth: false, retries: 0 });
}
