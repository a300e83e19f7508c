import type CorvaneMap from 'corvane/map'
import type Handle from 'toolkit/Handle'
import { handles } from 'toolkit/Handle'
import topic from 'toolkit/topic'
import type { Position } from '../AppConfig'

/** The map ends above a bar that lies along the page's lower edge, whoever else gives it room or takes it. */
export function endAbove(height: number, usual: Position['bottom'] = 0): Handle {
  const setBottom = (bottom: Position['bottom']) => topic.publish('changeMapPosition', { bottom })
  const told = tellPage('--bar-below-map', height - pixels(usual))
  const following = topic.subscribe('changeMapPosition', ({ bottom }) => {
    if (bottom !== undefined && pixels(bottom) < height) setBottom(height)
  })
  setBottom(height)
  return handles(following, told, { remove: () => setBottom(usual) })
}

/** Where the map begins and ends beside a theme's sidebar. */
export function sidesOfMap(): Position {
  const map = document.getElementById(kestoConfig.mapId)
  if (!map) return { left: 0, right: 0 }
  const { insetInlineStart: left, insetInlineEnd: right } = getComputedStyle(map)
  return { left, right }
}

/** How far the page's style sheets lift what stands along the map's lower edge. */
export function tellPage(name: '--bar-below-map' | '--bar-on-map', height: number): Handle {
  const { style } = document.documentElement
  style.setProperty(name, `${height}px`)
  return { remove: () => style.removeProperty(name) }
}

function pixels(length: Position['bottom']): number {
  return Number.parseFloat(String(length)) || 0
}

/** The map shows above what lies on its lower part, whatever it is sent to. */
export function showAbove(measure: () => number, map: CorvaneMap): Handle {
  const { measureCover } = map
  let isThere = true
  const measureBoth = () => {
    const cover = measureCover()
    return isThere ? { ...cover, bottom: Math.max(cover.bottom, measure()) } : cover
  }
  map.measureCover = measureBoth
  map.coverChanged()
  return {
    remove: () => {
      isThere = false
      // Another one may have come on top.
      if (map.measureCover === measureBoth) map.measureCover = measureCover
      map.coverChanged()
    },
  }
}

/** What an element takes of the map's height from below; nothing where it lies further up. */
export function coveredBelow({ root }: CorvaneMap, element: HTMLElement): number {
  const { bottom, height } = root.getBoundingClientRect()
  const covered = bottom - element.getBoundingClientRect().top
  return covered > 0 && covered < height / 2 ? covered : 0
}
