/** An icon's place in the bar, with the least room beside it, in pixels. */
const iconSize = 40
const step = 48

/** The buttons at the ends of a desktop's bar. */
const ends = 60

export interface BarFit {
  width: number
  /** How many icons have a place. */
  places: number
  /** The room before each of them. */
  margin: number
}

/** On a desktop the bar takes at most half of the map's width, on a phone all of it. */
export default function fitBar(mapWidth: number, icons: number, isPhone: boolean): BarFit {
  const width = isPhone ? mapWidth : Math.min(Math.floor(mapWidth / 2), step * icons + ends)
  const room = isPhone ? width : width - ends
  const places = Math.min(Math.max(1, Math.floor(room / step)), icons)
  return { width, places, margin: Math.floor((room - iconSize * places) / (places + 1)) }
}
