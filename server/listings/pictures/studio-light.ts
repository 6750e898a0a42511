import { type Colour, mapColour, type Shade } from "../../previews/raster.ts";
import { dot, toUnitLength, type Vector } from "../../previews/vectors.ts";

const SURFACE: Colour = [0.35, 0.38, 0.42];
const AMBIENT: Colour = [0.25, 0.25, 0.28];
const MAIN_LIGHT: Colour = [0.9, 0.85, 0.8];
const FILL_LIGHT: Colour = [0.7, 0.75, 0.85];
const RIM_LIGHT: Colour = [0.8, 0.85, 0.9];

const TO_MAIN_LIGHT = toUnitLength([0.5, 0.8, 0.6]);

/**
 * Grey plastic between two lamps that stand still while the model turns: one shines from the right above, the other from
 * opposite into its shadow. The viewer is far away in the direction 0 0 1.
 */
export const studioLight: Shade = (normal) => {
  const towardsMain = dot(normal, TO_MAIN_LIGHT);
  const main = Math.max(towardsMain, 0);
  const fill = 0.6 * Math.max(-towardsMain, 0);
  const highlight = 0.4 * Math.max(mirroredToViewer(normal, towardsMain), 0) ** 32;
  const rim = 0.3 * (1 - Math.max(normal[2], 0)) ** 2;
  return mapColour(
    (channel) =>
      SURFACE[channel] * (AMBIENT[channel] + main * MAIN_LIGHT[channel] + fill * FILL_LIGHT[channel]) +
      highlight * MAIN_LIGHT[channel] +
      rim * RIM_LIGHT[channel],
  );
};

/** How much the main light, thrown back by a mirror with that normal, goes towards the viewer. */
function mirroredToViewer(normal: Vector, towardsMain: number): number {
  return 2 * towardsMain * normal[2] - TO_MAIN_LIGHT[2];
}
