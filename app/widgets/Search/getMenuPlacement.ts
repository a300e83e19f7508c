type Box = Pick<DOMRect, 'top' | 'bottom'>

/** If there are at least this many pixels below the box, the menu opens there. */
const minHeightBelow = 240
/** Pixels to keep free next to the box and the edge of the page. */
const margin = 12

/** Decides whether a menu opens above or below a box, and how tall it can be. */
export default function getMenuPlacement(box: Box, page: Box): { isAbove: boolean; height: number } {
  const [above, below] = [box.top - page.top, page.bottom - box.bottom]
  const isAbove = below < minHeightBelow && above > below
  return { isAbove, height: Math.max(0, Math.round(isAbove ? above : below) - margin) }
}
