import { type Camera, type Object3D, Raycaster, Vector2 } from "three";

/** A press that moves further turns the view. */
const CLICK_MOVES_PX = 5;

/** Calls back with the number of the part that was clicked, or -1 for the empty space beside. Gives the way to stop. */
export function followPartClicks(
  canvas: HTMLElement,
  camera: Camera,
  parts: () => readonly Object3D[],
  onPick: (index: number) => void,
): () => void {
  const stop = new AbortController();
  let pressed = { x: 0, y: 0 };
  canvas.addEventListener("pointerdown", ({ clientX, clientY }) => (pressed = { x: clientX, y: clientY }), stop);
  canvas.addEventListener("click", pick, stop);
  return () => stop.abort();

  function pick({ clientX, clientY }: MouseEvent): void {
    const shown = parts();
    const movedPx = Math.hypot(clientX - pressed.x, clientY - pressed.y);
    if (movedPx > CLICK_MOVES_PX || shown.length === 0) return;
    const { left, top, width, height } = canvas.getBoundingClientRect();
    const point = new Vector2(((clientX - left) / width) * 2 - 1, 1 - ((clientY - top) / height) * 2);
    const ray = new Raycaster();
    ray.setFromCamera(point, camera);
    const visible = shown.filter((part) => part.visible);
    const [hit] = ray.intersectObjects(visible, false);
    onPick(hit ? shown.indexOf(hit.object) : -1);
  }
}
