import type { Position } from 'kesto/AppConfig'

/**
 * Converts a position relative to the map's top and bottom to one on the page. A panel that pushes the map aside can't
 * be inside the map, or it would move along.
 */
export default function toPagePosition(position: Position): Position {
  if (position.relativeTo !== 'map') return position
  const map = document.getElementById(kestoConfig.mapId)!
  const layout = document.getElementById(kestoConfig.layoutId)!
  const below = layout.clientHeight - map.offsetTop - map.offsetHeight
  return {
    ...position,
    top: addOffset(position.top, map.offsetTop),
    bottom: addOffset(position.bottom, below),
    relativeTo: 'browser',
  }
}

function addOffset(value: Position['top'], distance: number): Position['top'] {
  return typeof value === 'number' ? value + distance : value
}
