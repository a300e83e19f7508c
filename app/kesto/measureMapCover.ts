import { type Box, type Cover, noCover, type Size, uncoveredSize } from 'corvane/map/ViewState'

/** Panels that cover at least this fraction of an edge count as covering all of it. Others leave room around them. */
const edgeThreshold = 0.8
/** The smallest width and height in pixels that can still show a location. */
const minSize = 80

/**
 * Measures how far panels along the map's edges cover it. Small panels count only if they overlap `target`, a part of
 * the map that has to be visible.
 */
export default function measureMapCover(map: Box, panels: Box[], target?: Box): Cover {
  const cover = { ...noCover }
  const small: Box[] = []
  const [width, height] = [map.right - map.left, map.bottom - map.top]
  // On phones, a panel at the side ends above a dock that spans the page.
  const dockTops = panels
    .filter(({ left, right }) => right - left >= edgeThreshold * width)
    .map(({ top }) => top)
  for (const panel of panels) {
    const left = Math.max(0, panel.left - map.left)
    const right = Math.max(0, map.right - panel.right)
    const top = Math.max(0, panel.top - map.top)
    const bottom = Math.max(0, map.bottom - panel.bottom)
    const [coveredWidth, coveredHeight] = [width - left - right, height - top - bottom]
    if (coveredWidth <= 0 || coveredHeight <= 0) continue
    const isAboveDock =
      coveredWidth < edgeThreshold * width &&
      dockTops.some(
        (dockTop) => dockTop > panel.bottom - 1 && coveredHeight >= edgeThreshold * (dockTop - map.top),
      )
    if (coveredHeight >= edgeThreshold * height || isAboveDock) {
      if (left > right) cover.right = Math.max(cover.right, width - left)
      else cover.left = Math.max(cover.left, width - right)
    } else if (coveredWidth >= edgeThreshold * width) {
      if (top > bottom) cover.bottom = Math.max(cover.bottom, height - top)
      else cover.top = Math.max(cover.top, height - bottom)
    } else small.push({ left, top, right: width - right, bottom: height - bottom })
  }
  const size = { width, height }
  const edgeCover = hasRoom(cover, size) ? cover : noCover
  if (!target) return edgeCover
  return small
    .filter((panel) => overlap(panel, target))
    .reduce((current, panel) => avoidPanel(current, panel, target, size), edgeCover)
}

function hasRoom(cover: Cover, size: Size): boolean {
  const { width, height } = uncoveredSize(size, cover)
  return width >= minSize && height >= minSize
}

function overlap(a: Box, b: Box): boolean {
  return a.left < b.right && b.left < a.right && a.top < b.bottom && b.top < a.bottom
}

/**
 * Maps zoom in steps, so a slightly larger scale on another side makes no difference. Sides above this fraction of the
 * largest scale count as equal.
 */
const similarScale = 0.75

/** Selects the side of a panel where `target` is largest, with the most room around it. */
function avoidPanel(cover: Cover, panel: Box, target: Box, size: Size): Cover {
  const scaleOf = (option: Cover) => {
    const { width, height } = uncoveredSize(size, option)
    return Math.min(width / (target.right - target.left), height / (target.bottom - target.top))
  }
  const options = [
    { ...cover, left: Math.max(cover.left, panel.right) },
    { ...cover, right: Math.max(cover.right, size.width - panel.left) },
    { ...cover, top: Math.max(cover.top, panel.bottom) },
    { ...cover, bottom: Math.max(cover.bottom, size.height - panel.top) },
  ]
  const areaOf = (option: Cover) => {
    const { width, height } = uncoveredSize(size, option)
    return width * height
  }
  const possible = options.filter((option) => hasRoom(option, size))
  const maxScale = Math.max(...possible.map(scaleOf))
  return (
    possible
      .filter((option) => scaleOf(option) >= similarScale * maxScale)
      .sort((a, b) => areaOf(b) - areaOf(a))[0] ?? cover
  )
}
