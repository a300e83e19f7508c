import { type Box, type Cover, freeSize, noCover, type Size } from 'corvane/map/ViewState'

/** Panels that cover at least this fraction of an edge count as covering all of it. Others leave room around them. */
const most = 0.8
/** The smallest width and height in pixels that can still show a place. */
const least = 80

/**
 * Measures how far panels along the map's edges cover it. Small panels count only if they overlap `shown`, a part of
 * the map that has to be visible.
 */
export default function coverOfMap(map: Box, panels: Box[], shown?: Box): Cover {
  const cover = { ...noCover }
  const small: Box[] = []
  const [width, height] = [map.right - map.left, map.bottom - map.top]
  // On phones, a panel at the side ends above a dock that spans the page.
  const edges = panels.filter(({ left, right }) => right - left >= most * width).map(({ top }) => top)
  for (const panel of panels) {
    const left = Math.max(0, panel.left - map.left)
    const right = Math.max(0, map.right - panel.right)
    const top = Math.max(0, panel.top - map.top)
    const bottom = Math.max(0, map.bottom - panel.bottom)
    const [across, down] = [width - left - right, height - top - bottom]
    if (across <= 0 || down <= 0) continue
    const isWhole =
      across < most * width &&
      edges.some((edge) => edge > panel.bottom - 1 && down >= most * (edge - map.top))
    if (down >= most * height || isWhole) {
      if (left > right) cover.right = Math.max(cover.right, width - left)
      else cover.left = Math.max(cover.left, width - right)
    } else if (across >= most * width) {
      if (top > bottom) cover.bottom = Math.max(cover.bottom, height - top)
      else cover.top = Math.max(cover.top, height - bottom)
    } else small.push({ left, top, right: width - right, bottom: height - bottom })
  }
  const size = { width, height }
  const found = isRoomy(cover, size) ? cover : noCover
  if (!shown) return found
  return small
    .filter((panel) => overlap(panel, shown))
    .reduce((before, panel) => besidePanel(before, panel, shown, size), found)
}

function isRoomy(cover: Cover, size: Size): boolean {
  const { width, height } = freeSize(size, cover)
  return width >= least && height >= least
}

function overlap(a: Box, b: Box): boolean {
  return a.left < b.right && b.left < a.right && a.top < b.bottom && b.top < a.bottom
}

/**
 * Maps zoom in steps, so a slightly larger scale on another side makes no difference. Sides above this fraction of the
 * largest scale count as equal.
 */
const similar = 0.75

/** Selects the side of a panel where `shown` is largest, with the most room around it. */
function besidePanel(cover: Cover, panel: Box, shown: Box, size: Size): Cover {
  const scale = (side: Cover) => {
    const { width, height } = freeSize(size, side)
    return Math.min(width / (shown.right - shown.left), height / (shown.bottom - shown.top))
  }
  const ways = [
    { ...cover, left: Math.max(cover.left, panel.right) },
    { ...cover, right: Math.max(cover.right, size.width - panel.left) },
    { ...cover, top: Math.max(cover.top, panel.bottom) },
    { ...cover, bottom: Math.max(cover.bottom, size.height - panel.top) },
  ]
  const room = (side: Cover) => {
    const { width, height } = freeSize(size, side)
    return width * height
  }
  const possible = ways.filter((way) => isRoomy(way, size))
  const largest = Math.max(...possible.map(scale))
  return (
    possible.filter((way) => scale(way) >= similar * largest).sort((a, b) => room(b) - room(a))[0] ?? cover
  )
}
