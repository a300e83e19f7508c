type Box = Pick<DOMRect, 'top' | 'bottom'>

/** Pixels: a menu that has these below its box doesn't look for more above. */
const enough = 240
/** Pixels that stay free to the page's edge, and to the box. */
const margin = 12

/** Where a menu finds more room beside a box in the page, and how much that is. */
export default function roomAround(box: Box, page: Box): { isAbove: boolean; height: number } {
  const [above, below] = [box.top - page.top, page.bottom - box.bottom]
  const isAbove = below < enough && above > below
  return { isAbove, height: Math.max(0, Math.round(isAbove ? above : below) - margin) }
}
