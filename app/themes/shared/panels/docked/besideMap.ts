import type { Position } from 'kesto/AppConfig'

/**
 * What pushes the map aside can't stand in it and move along: a place that is measured from the map's top and
 * bottom, as the same place on the page.
 */
export default function besideMap(position: Position): Position {
  if (position.relativeTo !== 'map') return position
  const map = document.getElementById(kestoConfig.mapId)!
  const layout = document.getElementById(kestoConfig.layoutId)!
  const below = layout.clientHeight - map.offsetTop - map.offsetHeight
  return {
    ...position,
    top: offset(position.top, map.offsetTop),
    bottom: offset(position.bottom, below),
    relativeTo: 'browser',
  }
}

function offset(value: Position['top'], by: number): Position['top'] {
  return typeof value === 'number' ? value + by : value
}
