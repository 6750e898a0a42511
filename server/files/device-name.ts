const DEVICE_NAME = /^(con|prn|aux|nul|com[1-9]|lpt[1-9])(\.|$)/i;

/** Whether Windows takes a name for a device, as "aux" or "Aux.stl": no file there can be called that. */
export function isDeviceName(name: string): boolean {
  return DEVICE_NAME.test(name);
}
