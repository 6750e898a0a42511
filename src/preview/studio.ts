import {
  AmbientLight,
  Box3,
  BufferAttribute,
  DirectionalLight,
  Group,
  Mesh,
  MeshLambertMaterial,
  NeutralToneMapping,
  type Object3D,
  PerspectiveCamera,
  PlaneGeometry,
  RingGeometry,
  Scene,
  Vector3,
  VSMShadowMap,
  WebGLRenderer,
} from "three";
import { createModelMaterial } from "./mesh-object.ts";
import type { UpAxis } from "./up-axis.ts";

/** Every model is shown this large, whatever its size, so that light, shadow and cameras fit them all. */
export const MODEL_SIZE = 125;

const LIGHT = 2.4;
const FLOOR_RADIUS = 260;

export function createStudioRenderer(canvas: HTMLCanvasElement, clearColor: string, preserveDrawingBuffer = false) {
  const renderer = new WebGLRenderer({ canvas, antialias: true, preserveDrawingBuffer });
  renderer.setClearColor(clearColor, 1);
  renderer.toneMapping = NeutralToneMapping;
  renderer.shadowMap.enabled = true;
  renderer.shadowMap.type = VSMShadowMap; // the softest
  renderer.shadowMap.autoUpdate = false; // nothing moves but the camera
  return renderer;
}

/** A scene with its lights, and a floor that takes the model's shadow. */
export function createStudio(renderer: WebGLRenderer) {
  const scene = new Scene();
  const lights = createLights();
  const floor = createFloor();
  scene.add(lights, floor);
  prepareMaterial();
  return { scene, place, hideFloor };

  /** Puts the object into the middle, upright, and as large as all others. */
  function place(object: Object3D, up: UpAxis): void {
    const box = new Box3().setFromObject(object);
    const size = box.getSize(new Vector3());
    const scale = MODEL_SIZE / (Math.max(size.x, size.y, size.z) || MODEL_SIZE);
    object.scale.setScalar(scale);
    object.position.copy(box.getCenter(new Vector3())).multiplyScalar(-scale);
    object.traverse((part) => {
      part.castShadow = true;
      part.receiveShadow = true;
    });
    scene.add(object);
    floor.visible = true;
    floor.rotation.x = up === "z" ? 0 : -Math.PI / 2;
    floor.position.set(0, 0, 0)[up] = (-size[up] * scale) / 2;
    // From the left above: the three sides that one sees of a box are told apart.
    if (up === "z") lights.rotation.set(Math.PI / 2, 0, 0);
    else lights.rotation.set(0, -Math.PI / 2, 0);
  }

  /**
   * What a material needs of the graphics card takes a while to make, and goes with the last one of its kind. This one
   * stays, so that the others find everything there.
   */
  function prepareMaterial(): void {
    const sample = new Mesh(new PlaneGeometry(), createModelMaterial());
    sample.receiveShadow = true;
    scene.add(sample);
    renderer.compile(scene, new PerspectiveCamera());
    sample.removeFromParent();
  }

  /** An empty scene has none. */
  function hideFloor(): void {
    floor.visible = false;
  }
}

function createLights(): Group {
  const key = new DirectionalLight("#ffffff", 1.2 * LIGHT);
  key.position.set(200, 300, 200);
  key.castShadow = true;
  key.shadow.mapSize.set(512, 512);
  key.shadow.radius = 9;
  key.shadow.blurSamples = 10;
  key.shadow.normalBias = 0.3;
  key.shadow.bias = -0.0005;
  Object.assign(key.shadow.camera, { left: -150, right: 150, top: 150, bottom: -150, near: 200, far: 700 });
  const fill = new DirectionalLight("#8899ff", 0.3 * LIGHT);
  fill.position.set(-200, -100, -200);
  return new Group().add(new AmbientLight("#ffffff", 0.7 * LIGHT), key, key.target, fill, fill.target);
}

/** It fades into the background, and can't be seen from below. */
function createFloor(): Mesh {
  const geometry = new RingGeometry(0, FLOOR_RADIUS, 64, 16);
  const points = geometry.getAttribute("position");
  const colors = new Float32Array(points.count * 4).fill(1);
  for (let i = 0; i < points.count; i++) {
    const rim = Math.hypot(points.getX(i), points.getY(i)) / FLOOR_RADIUS;
    colors[i * 4 + 3] = (1 - rim * rim) ** 2;
  }
  geometry.setAttribute("color", new BufferAttribute(colors, 4));
  const material = new MeshLambertMaterial({
    color: "#2b2e36",
    vertexColors: true,
    transparent: true,
    depthWrite: false,
    dithering: true, // so dark a gradient would show as rings
  });
  // Where the floor is nearly transparent, so would be the noise that hides the rings.
  material.onBeforeCompile = (shader) => {
    const evenNoise = "gl_FragColor.rgb += (dithering(gl_FragColor.rgb) - gl_FragColor.rgb) / gl_FragColor.a;";
    shader.fragmentShader = shader.fragmentShader.replace("#include <dithering_fragment>", evenNoise);
  };
  const floor = new Mesh(geometry, material);
  floor.visible = false;
  floor.receiveShadow = true;
  return floor;
}
