import { expect, test } from "vitest";
import { type LibraryFilters, normalizeLibraryFilters } from "../../shell/assets/library-filter-state.ts";
import { availableOptionalFields, visibleFields } from "./filter-fields.ts";
import { mergeFilterOptions, toggleFilterValue } from "./library-filter-options.ts";
import { changeBy, pressedState } from "./quick-filters.ts";

const filters = (given: Partial<LibraryFilters>) => normalizeLibraryFilters(given);

test("a selected value that nothing has any more comes first, so that it can be taken out", () => {
  const offered = [{ value: "STL", count: 3 }, { value: " " }, { value: "obj", count: -1 }, { value: "stl", count: 4 }];
  expect(mergeFilterOptions("fileFormats", offered, ["3mf", "stl"])).toEqual([
    { value: "3mf", count: 0, isSelected: true },
    { value: "stl", count: 4, isSelected: true },
    { value: "obj", count: 0, isSelected: false },
  ]);
});

test("a value is added once or taken out; the ids of projects keep their letters", () => {
  expect(toggleFilterValue("tags", ["a", "A", ""], "b")).toEqual(["a", "b"]);
  expect(toggleFilterValue("tags", ["a", "b"], " B ")).toEqual(["a"]);
  expect(toggleFilterValue("projects", ["Xy"], "xy")).toEqual(["Xy", "xy"]);
});

test("a quick filter stands for all formats of its kind", () => {
  const some = filters({ fileFormats: ["step", "stl"] });
  expect(["all", "stl", "step", "3mf"].map((name) => pressedState(name, some))).toEqual([
    "false",
    "true",
    "mixed",
    "false",
  ]);
  const whole = filters({ ...some, ...changeBy("step", some) });
  expect(whole.fileFormats).toEqual(["step", "stl", "stp"]);
  expect(changeBy("step", whole)).toEqual({ fileFormats: ["stl"] });
  expect(changeBy("all", whole)).toEqual({ fileFormats: [] });
  expect(changeBy("missing", filters({ coverStates: ["missing"] }))).toEqual({ coverStates: [] });
});

test("fields come and go with the asset type, but one in use stays", () => {
  const offered = (assetTypes: string[]) =>
    availableOptionalFields(filters({ assetTypes }))
      .map(({ stateKey }) => stateKey)
      .filter((name) => name.endsWith("wStates") || name.startsWith("analysis"));
  expect(offered(["3d_model"])).toEqual(["analysisStates", "previewStates"]);
  expect(offered(["image"])).toEqual(["previewStates"]);
  expect(offered(["3d_model", "image"])).toEqual([]);

  const shown = visibleFields(
    filters({ optionalFields: ["dateRanges", "previewStates"], analysisStates: ["done"], assetTypes: ["product"] }),
  );
  expect(shown.slice(4).map(({ stateKey }) => stateKey)).toEqual(["dateRanges", "analysisStates"]);
});
