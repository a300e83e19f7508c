import { type Cover, nothing } from 'corvane/map/Stand'

type Box = Pick<DOMRect, 'left' | 'top' | 'right' | 'bottom'>

/** The part of an edge from which on a panel counts as taking it; smaller ones leave room around them. */
const most = 0.8
/** Pixels each way; with less there is nothing to show a place in. */
const least = 80

/** What panels that lie along the map's edges leave of it. */
export default function coverOfMap(map: Box, panels: Box[]): Cover {
  const cover = { ...nothing }
  const [width, height] = [map.right - map.left, map.bottom - map.top]
  for (const panel of panels) {
    const left = Math.max(0, panel.left - map.left)
    const right = Math.max(0, map.right - panel.right)
    const top = Math.max(0, panel.top - map.top)
    const bottom = Math.max(0, map.bottom - panel.bottom)
    const [across, down] = [width - left - right, height - top - bottom]
    if (across <= 0 || down <= 0) continue
    if (down >= most * height) {
      if (left > right) cover.right = Math.max(cover.right, width - left)
      else cover.left = Math.max(cover.left, width - right)
    } else if (across >= most * width) {
      if (top > bottom) cover.bottom = Math.max(cover.bottom, height - top)
      else cover.top = Math.max(cover.top, height - bottom)
    }
  }
  const isRoomy = width - cover.left - cover.right >= least && height - cover.top - cover.bottom >= least
  return isRoomy && Object.values(cover).some(Boolean) ? cover : nothing
}
