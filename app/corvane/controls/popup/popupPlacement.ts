/** Pixels of the small pop-up's width, and from the pointer's edge to its tip. */
const [width, tip] = [260, 12]
/** A point this near to the map's side takes the pop-up with it. */
const edge = 18

export interface Placement {
  left: number
  top: number
  /** How far the pointer's edge lies from the pop-up's. */
  pointer: number
  isBelow: boolean
}

/** Places the small pop-up so that its pointer meets a pixel of a map of that size. */
export default function popupPlacement(x: number, y: number, mapWidth: number, mapHeight: number): Placement {
  let left = Math.min(Math.max(x - width / 2, 0), mapWidth - width)
  if (x <= edge) left = x - edge
  else if (x >= mapWidth - edge) left = mapWidth - width + x - (mapWidth - edge)
  const isBelow = y <= mapHeight / 2
  return { left, top: isBelow ? y + 10 : y - 54, pointer: x - tip - left, isBelow }
}
