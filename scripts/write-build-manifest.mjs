// The last step of every build: notes what belongs to it. Whatever changes in dist afterwards stops the next launch.
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { collectAssets, createManifest, MANIFEST, snapshotSources } from "../dist/server/access/build-manifest.js";

const application = join(import.meta.dirname, "../dist");
const manifest = createManifest(snapshotSources(application), collectAssets(application));
writeFileSync(join(application, "app", MANIFEST), JSON.stringify(manifest));
