import { LoadingManager, type Object3D, TextureLoader } from "three";
import { GLTFLoader } from "three/addons/loaders/GLTFLoader.js";
import { fetchBytes } from "../../preview/fetch-bytes.ts";
import { readBuffersInside } from "../../preview/mesh-reading/gltf-buffers.ts";
import { companionUrl } from "../../preview/preview-address.ts";

/** Reads a glTF file together with the colours and pictures that it brings along. */
export async function readGltfScene(url: string, signal: AbortSignal): Promise<Object3D> {
  const bytes = await fetchBytes(url, signal);
  const companions = new LoadingManager().setURLModifier((reference) => companionUrl(url, reference));
  const loader = new GLTFLoader(companions);
  loader.register((parser) => {
    readBuffersInside(parser);
    // The other loader of pictures fetches them, which the window's rules forbid for those inside the file.
    parser.textureLoader = new TextureLoader(parser.options.manager);
    return { name: "PICTURES_AS_ELEMENTS" };
  });
  const { scene } = await loader.parseAsync(bytes, "");
  return scene;
}
