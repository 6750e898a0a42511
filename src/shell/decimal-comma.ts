/**
 * An English browser drops commas from number fields, also for people whose prices have them: "44,50" would become 4450.
 * When such a field is left, what stands behind the last comma counts as a fraction, unless it can be a group of thousands.
 */
export function acceptDecimalCommas(): void {
  /** What stands before the last comma in a field that has been left without it. */
  let dropped: { field: HTMLInputElement; before: string } | undefined;
  document.addEventListener("beforeinput", ({ target, data }) => {
    if (!isNumberField(target) || !data?.includes(",")) return;
    const pasted = data.slice(0, data.lastIndexOf(",")).replace(/[^\d.]/g, "");
    dropped = { field: target, before: data === "," ? target.value : pasted };
  });
  document.addEventListener("input", ({ target }) => {
    if (dropped?.field === target && dropped.field.value.length <= dropped.before.length) dropped = undefined;
  });
  const restore = ({ target }: Event) => {
    if (!dropped || dropped.field !== target) return;
    const { field, before } = dropped;
    dropped = undefined;
    const fraction = field.value.startsWith(before) ? field.value.slice(before.length) : "";
    if (!/^\d+$/.test(fraction) || (fraction.length === 3 && Number(before) > 0)) return;
    field.value = `${before.replaceAll(".", "") || 0}.${fraction}`;
    field.dispatchEvent(new Event("input", { bubbles: true }));
  };
  document.addEventListener("change", restore, { capture: true });
}

function isNumberField(target: EventTarget | null): target is HTMLInputElement {
  return target instanceof HTMLInputElement && target.type === "number";
}
