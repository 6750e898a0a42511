import { join } from "node:path";
import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { createTestFolder, putFile } from "../../../testing/folders.ts";
import { listProcessProfiles, loadBambuProfile } from "./bambu-profiles.ts";

/** An installation with these profiles, by their names. */
function install({ process = {}, filament = {} }: Record<string, Record<string, object | string>>): string {
  const folder = createTestFolder();
  for (const [kind, profiles] of Object.entries({ process, filament })) {
    for (const [name, profile] of Object.entries(profiles)) {
      const text = typeof profile === "string" ? profile : JSON.stringify(profile);
      putFile(join(folder, "resources/profiles/BBL", kind, `${name}.json`), text);
    }
  }
  return folder;
}

beforeEach(() => {
  vi.spyOn(console, "warn").mockReturnValue();
  onTestFinished(() => void vi.restoreAllMocks());
});

test("a profile stands over those that it inherits from, and the common one lies below all", () => {
  const installed = install({
    process: {
      mine: { inherits: "parent", name: "mine", wall_loops: ["3", "9"], sparse_infill_density: "20%" },
      parent: { inherits: "mine", wall_loops: "4", outer_wall_line_width: ["0.45"], layer_height: "0.16" },
      fdm_process_common: { layer_height: "0.3", top_shell_layers: "5", line_width: "0" },
    },
    filament: {
      "Support for PLA": { filament_type: ["PLA-S"], filament_density: ["1.3"], default_filament_colour: ["#00FF00"] },
    },
  });
  expect(loadBambuProfile("mine", "Support for PLA", installed)).toEqual({
    source: "bambu",
    bambuPath: installed,
    processName: "mine",
    wallLoops: 3,
    lineWidth: 0.45,
    wallThickness: 3 * 0.45,
    sparseInfillDensity: 0.2,
    layerHeight: 0.16,
    topShellLayers: 5,
    bottomShellLayers: 3,
    topShellThickness: 0.8,
    bottomShellThickness: 0.6,
    nozzleDiameter: 0.4,
    material: { type: "PLA", density: 1.3, color: "#00FF00", filamentType: ["PLA-S"], source: "bambu" },
  });
});

const densities: [written: unknown, density: number][] = [
  ["0%", 0],
  [["35%"], 0.35],
  [20, 0.15],
  ["much", 0.15],
];
test("what can't be read of a profile has its usual value", () => {
  for (const [written, sparseInfillDensity] of densities) {
    const installed = install({ process: { mine: { sparse_infill_density: written } }, filament: { "My PETG": {} } });
    const profile = loadBambuProfile("mine", "gone", installed);
    expect(profile).toMatchObject({ sparseInfillDensity, wallThickness: 0.84, material: { type: "PLA" } });
  }
  const damaged = install({ process: { mine: "{" }, filament: { "My PETG": { filament_density: "0" } } });
  expect(loadBambuProfile("mine", "My PETG", damaged)).toMatchObject({ source: "bambu_fallback", wallLoops: 2 });
  expect(console.warn).toHaveBeenCalledWith("[bambu-profiles] 读取 mine 失败:", expect.any(String));
  expect(loadBambuProfile("mine", "My PETG", null)).toMatchObject({ source: "default", material: { type: "PLA" } });
});

test("the usual process profiles are listed", () => {
  const names = ["0.20mm Standard @BBL A1", "0.08mm Standard", "0.08mm Fine", "fdm_process_common", "0.20mm Strong"];
  const installed = install({ process: Object.fromEntries(names.map((name) => [name, {}])) });
  expect(listProcessProfiles(installed)).toEqual(["0.08mm Standard", "0.20mm Standard @BBL A1", "0.20mm Strong"]);
  expect(listProcessProfiles(createTestFolder())).toEqual([]);
});
