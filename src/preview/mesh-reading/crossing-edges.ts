import type { Vector2 } from "three";

interface Edge {
  from: Vector2;
  to: Vector2;
  left: number;
  right: number;
}

/** Whether edges of the rings cross. Those that only touch, such as the two along the seam to a hole, don't. */
export function haveCrossingEdges(rings: readonly (readonly Vector2[])[]): boolean {
  const edges = rings.flatMap(edgesOf).sort((one, other) => one.left - other.left);
  return edges.some((edge, index) => {
    for (let next = index + 1; next < edges.length && edges[next]!.left < edge.right; next++) {
      if (areCrossing(edge, edges[next]!)) return true;
    }
    return false;
  });
}

function edgesOf(ring: readonly Vector2[]): Edge[] {
  return ring.map((from, index) => {
    const to = ring[(index + 1) % ring.length]!;
    return { from, to, left: Math.min(from.x, to.x), right: Math.max(from.x, to.x) };
  });
}

function areCrossing(one: Edge, other: Edge): boolean {
  return areParted(one, other) && areParted(other, one);
}

/** Whether the ends of the other edge lie on both sides of the line through this one. */
function areParted({ from, to }: Edge, other: Edge): boolean {
  return sideOf(from, to, other.from) * sideOf(from, to, other.to) < 0;
}

function sideOf(from: Vector2, to: Vector2, point: Vector2): number {
  return Math.sign((to.x - from.x) * (point.y - from.y) - (to.y - from.y) * (point.x - from.x));
}
