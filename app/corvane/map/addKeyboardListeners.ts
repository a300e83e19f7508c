import type Handle from 'toolkit/Handle'
import { handles, listen } from 'toolkit/Handle'
import type NavigableMap from './NavigableMap'

const step = 0.15
const moves: Record<string, [right: number, down: number]> = {
  ArrowLeft: [-step, 0],
  ArrowRight: [step, 0],
  ArrowUp: [0, -step],
  ArrowDown: [0, step],
  Home: [-step, -step],
  PageUp: [step, -step],
  End: [-step, step],
  PageDown: [step, step],
}
const zooms: Record<string, number> = { '+': 1, '=': 1, '-': -1, _: -1 }

/**
 * Arrow keys pan the map, and Home, End, Page Up, and Page Down pan it diagonally, as on a number pad. Plus and minus
 * zoom, and Enter clicks the center.
 */
export default function addKeyboardListeners(surface: HTMLElement, map: NavigableMap): Handle {
  return handles(
    listen(surface, 'keyup', (event) => map.onKeyUp(event)),
    listen(surface, 'keydown', (event) => {
      map.onKeyDown(event)
      if (!map.isKeyboardNavigation || event.defaultPrevented) return
      if (event.ctrlKey || event.metaKey || event.altKey) return
      const move = moves[event.key]
      const levels = zooms[event.key]
      const isOnMap = event.target === surface
      if (move) void map.panBy(...move)
      else if (levels) void map.zoomBy(levels)
      else if (event.key === 'Enter' && isOnMap) map.clickCenter()
      else return
      event.preventDefault()
    }),
  )
}
