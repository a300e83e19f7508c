/** The width of the small pop-up, and the distance from the pointer's edge to its tip, in pixels. */
const [width, tipOffset] = [260, 12]
/** If the point is closer than this to the side of the map, the pop-up moves off the map with it. */
const edgeMargin = 18

export interface Placement {
  left: number
  top: number
  /** The distance from the pop-up's left edge to the pointer's. */
  pointer: number
  isBelow: boolean
}

/** Positions the small pop-up so that its pointer touches a pixel of the map. */
export default function findPopupPosition(
  x: number,
  y: number,
  mapWidth: number,
  mapHeight: number,
): Placement {
  let left = Math.min(Math.max(x - width / 2, 0), mapWidth - width)
  if (x <= edgeMargin) left = x - edgeMargin
  else if (x >= mapWidth - edgeMargin) left = mapWidth - width + x - (mapWidth - edgeMargin)
  const isBelow = y <= mapHeight / 2
  return { left, top: isBelow ? y + 10 : y - 54, pointer: x - tipOffset - left, isBelow }
}
