import type CorvaneMap from 'corvane/map'
import type Handle from 'toolkit/Handle'
import topic from 'toolkit/topic'
import type { Position } from '../AppConfig'

/** The map ends above a bar that lies along the page's lower edge. */
export function endAbove(height: number, usual: Position['bottom'] = 0): Handle {
  const setBottom = (bottom: Position['bottom']) => topic.publish('changeMapPosition', { bottom })
  setBottom(height)
  return { remove: () => setBottom(usual) }
}

/** The map shows above a bar that lies on it whatever it is sent to. */
export function showAbove(height: number, map: CorvaneMap): Handle {
  const { measureCover } = map
  const setMeasure = (measure: typeof measureCover) => {
    map.measureCover = measure
    map.coverChanged()
  }
  setMeasure(() => {
    const cover = measureCover()
    return { ...cover, bottom: Math.max(cover.bottom, height) }
  })
  return { remove: () => setMeasure(measureCover) }
}
