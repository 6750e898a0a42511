/** The two halves of the COLLADA loader, between which its faces can be reached. */
declare module "three/addons/loaders/collada/ColladaParser.js" {
  export interface ColladaFaces {
    /** How many corners each has; only lists of faces have it. */
    vcount?: number[];
    /** For each corner as many numbers as `stride` says, one for each of its inputs. */
    p?: number[];
    stride: number;
    count: number;
    inputs: Record<string, { offset: number }>;
  }

  export interface ColladaGeometry {
    primitives: ColladaFaces[];
    /** Names the source of the points, as POSITION. */
    vertices: Record<string, string>;
    sources: Record<string, { array: number[] }>;
  }

  export interface ColladaDocument {
    asset: { upAxis: string };
    collada: unknown;
    library: { geometries: Record<string, ColladaGeometry> };
  }

  export class ColladaParser {
    parse(text: string): ColladaDocument | null;
  }
}

declare module "three/addons/loaders/collada/ColladaComposer.js" {
  import type { Group } from "three";
  import type { ColladaDocument } from "three/addons/loaders/collada/ColladaParser.js";

  export class ColladaComposer {
    constructor(library: ColladaDocument["library"], collada: unknown);
    compose(): { scene: Group };
  }
}
