/** The `status` of every asset that nobody has tried yet. The others begin at 10, clear of what older assets hold. */
export const UNTRIED = 2;

const STATES = [
  { value: UNTRIED, nameKey: "productionTracker.status.untried", color: "#8b93a7" },
  { value: 10, nameKey: "productionTracker.status.tried", color: "#4e9ff5" },
  { value: 11, nameKey: "productionTracker.status.readyToScale", color: "#26de81" },
  { value: 12, nameKey: "productionTracker.status.listed", color: "#facc15" },
  { value: 13, nameKey: "productionTracker.status.discontinued", color: "#ff6b6b" },
] as const;

export interface ProductionState {
  value: number;
  name: string;
  color: string;
}

type Translate = (key: string) => string;

/** In the language of the moment. */
export function statuses(t: Translate): ProductionState[] {
  return STATES.map(({ value, nameKey, color }) => ({ value, name: t(nameKey), color }));
}

/** A number that is no production state counts as untried. */
export function statusOf(t: Translate, value: number): ProductionState {
  const all = statuses(t);
  return all.find((state) => state.value === value) ?? all[0]!;
}

/** What the filter shows after this; null is everything. */
export function nextFilter(filter: number | null): number | null {
  const cycle = [null, ...STATES.map(({ value }) => value).filter((value) => value !== UNTRIED)];
  return cycle[(cycle.indexOf(filter as (typeof cycle)[number]) + 1) % cycle.length]!;
}
