/** The width of an icon, and the same with the minimum space beside it, in pixels. */
const iconSize = 40
const step = 48

/** The width of the buttons at both ends of the bar on a desktop, in pixels. */
const buttonsWidth = 60

export interface BarFit {
  width: number
  /** The number of icons that fit. */
  capacity: number
  /** The space before each icon. */
  margin: number
}

/** On a desktop, the bar takes at most half of the map's width. On a phone, it takes all of it. */
export default function fitBar(mapWidth: number, iconCount: number, isPhone: boolean): BarFit {
  const width = isPhone ? mapWidth : Math.min(Math.floor(mapWidth / 2), step * iconCount + buttonsWidth)
  const available = isPhone ? width : width - buttonsWidth
  const capacity = Math.min(Math.max(1, Math.floor(available / step)), iconCount)
  return { width, capacity, margin: Math.floor((available - iconSize * capacity) / (capacity + 1)) }
}
