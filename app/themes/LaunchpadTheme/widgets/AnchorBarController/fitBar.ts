/** The width of an icon, and the same with the minimum space beside it, in pixels. */
const iconSize = 40
const step = 48

/** The width of the buttons at both ends of the bar on a desktop, in pixels. */
const ends = 60

export interface BarFit {
  width: number
  /** The number of icons that fit. */
  places: number
  /** The space before each icon. */
  margin: number
}

/** On a desktop, the bar takes at most half of the map's width. On a phone, it takes all of it. */
export default function fitBar(mapWidth: number, icons: number, isPhone: boolean): BarFit {
  const width = isPhone ? mapWidth : Math.min(Math.floor(mapWidth / 2), step * icons + ends)
  const room = isPhone ? width : width - ends
  const places = Math.min(Math.max(1, Math.floor(room / step)), icons)
  return { width, places, margin: Math.floor((room - iconSize * places) / (places + 1)) }
}
