/*
 * Packs a small sliced project into a 3MF file and checks the complete record read from it, then
 * checks that a missing file gives an empty record.
 */
import { join } from "node:path";
import { expect, test } from "vitest";
import { createTestFolder, putFile } from "../../../testing/folders.ts";
import { threeMf } from "../../../testing/samples.ts";
import { extract3mfMetadata } from "./threemf-metadata.ts";

test("a sliced project tells its title, printer, materials and weight", async () => {
  const folder = createTestFolder();
  const members = {
    "Metadata/model_settings.config": `{"printer_model_id": "C11"}`,
    "Metadata/slice_info.config": `<plate><metadata key="weight" value="10.5"/></plate>
      <plate><metadata key="weight" value="2"/></plate><plate><metadata key="weight" value=""/></plate>`,
    "3D/materials.model": `<base name="ignored" displaycolor="#000"/>`,
  };
  const path = putFile(join(folder, "a.3mf"), threeMf({ metadata: { Title: " Gear &amp; Shaft " }, members }));
  // The weights 10.5 and 2 add up to 12.5, while the third plate has no number and is left out.
  // The material is ignored because it isn't in the main model.
  expect(await extract3mfMetadata(path)).toEqual({
    unit: "millimeter",
    modelTitle: "Gear & Shaft",
    printerModel: "C11",
    estimatedWeightG: 12.5,
  });
  expect(await extract3mfMetadata(join(folder, "gone.3mf"))).toEqual({});
});
