import { type Colour, mapColour, type Shade } from "./raster.ts";
import { dot, toUnitLength, type Vector } from "./vectors.ts";

const SURFACE = toLight([0x3b, 0x82, 0xf6]);
const METALNESS = 0.2;
const ROUGHNESS = 0.4;
const LAMP_INTENSITY = 0.85;
const SURROUNDINGS = toLight([0x94, 0xa3, 0xb8]);
const SURROUNDINGS_INTENSITY = 0.5;

/** Blue plastic in a soft light from all around and the white light of a lamp, seen from the direction 0 0 1. */
export function plasticUnderLamp(toLamp: Vector): Shade {
  const lamp = toUnitLength(toLamp);
  const halfway = toUnitLength([lamp[0], lamp[1], lamp[2] + 1]); // between the lamp and the viewer
  return function shade(normal) {
    const side = Math.sign(normal[2]); // a face looks the same from behind
    const lampLight = LAMP_INTENSITY * Math.max(0, side * dot(normal, lamp));
    const gloss = lampLight && glossOf(side * dot(normal, lamp), side * normal[2], dot(normal, halfway));
    return mapColour((channel) => {
      const matt = SURFACE[channel] * (1 - METALNESS);
      const mirrored = gloss * mirroredShare(SURFACE[channel], halfway[2]);
      return toDisplay(lampLight * (matt + mirrored) + SURROUNDINGS[channel] * SURROUNDINGS_INTENSITY * matt);
    });
  };
}

/**
 * How much of the lamp's light a rough surface, as if made of tiny mirrors, throws to the viewer. Each argument is the
 * cosine between the normal and a direction.
 */
function glossOf(lamp: number, viewer: number, halfway: number): number {
  const roughness = ROUGHNESS ** 4;
  const mirrors = roughness / (halfway ** 2 * (roughness - 1) + 1) ** 2;
  const hidden = (from: number, to: number) => from * Math.sqrt(roughness + (1 - roughness) * to ** 2);
  return (mirrors * 0.5) / (hidden(lamp, viewer) + hidden(viewer, lamp));
}

/** Mirrors throw back the more light the flatter it falls in; metal colours it. */
function mirroredShare(surface: number, cosine: number): number {
  const straight = 0.04 * (1 - METALNESS) + surface * METALNESS;
  return straight + (1 - straight) * (1 - cosine) ** 5;
}

/** Light adds up, the numbers of a display's colours don't. */
function toLight(bytes: Colour): Colour {
  return mapColour((channel) => {
    const value = bytes[channel] / 255;
    return value <= 0.04045 ? value / 12.92 : ((value + 0.055) / 1.055) ** 2.4;
  });
}

function toDisplay(light: number): number {
  return light <= 0.0031308 ? light * 12.92 : 1.055 * light ** (1 / 2.4) - 0.055;
}
