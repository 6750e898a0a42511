import type { CameraAngle } from "./product-views.ts";
import type { RenderMesh } from "./render-mesh.ts";

/** What the model's largest extent has of the picture. */
const FILLED_SHARE = 0.7;
/** So many triangles show a large mesh well enough, and up to twice as many are drawn. */
const ENOUGH_TRIANGLES = 3000;

/** The triangles of a mesh as an SVG drawing, seen at a slant, with nothing hidden. */
export function renderWireframeOne({ positions, size }: RenderMesh, angle: CameraAngle, side: number): string {
  const azimuth = (angle.azimuth * Math.PI) / 180;
  const elevation = (angle.elevation * Math.PI) / 180;
  const scale = (FILLED_SHARE * side) / (Math.max(...size) || 1);
  const triangles = positions.length / 9;
  const step = Math.max(1, Math.floor(triangles / ENOUGH_TRIANGLES));
  const polygons: string[] = [];
  for (let triangle = 0; triangle < triangles; triangle += step) {
    polygons.push(`<polygon points="${[0, 3, 6].map((corner) => toPicture(triangle * 9 + corner)).join(" ")}"/>`);
  }
  return `<svg xmlns="http://www.w3.org/2000/svg" width="${side}" height="${side}">
<rect width="100%" height="100%" fill="#ffffff"/>
<g fill="#6a6f78" fill-opacity="0.7" stroke="#475569" stroke-width="0.5">${polygons.join("")}</g>
</svg>`;

  function toPicture(place: number): string {
    const [x, y, z] = [positions[place]! * scale, positions[place + 1]! * scale, positions[place + 2]! * scale];
    const right = x * Math.cos(azimuth) - z * Math.sin(azimuth);
    const near = x * Math.sin(azimuth) + z * Math.cos(azimuth);
    const up = y * Math.cos(elevation) - near * Math.sin(elevation);
    const depth = y * Math.sin(elevation) + near * Math.cos(elevation);
    const slantedX = 0.866 * (right - 0.5 * depth);
    const slantedY = 0.5 * (right + 0.5 * depth) - up;
    return `${(side / 2 + slantedX).toFixed(1)},${(side / 2 - slantedY).toFixed(1)}`;
  }
}
