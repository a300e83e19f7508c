import { handles } from 'toolkit/Handle'
import keepPage from 'toolkit/keepPage'
import type Geometry from '../geometry/Geometry'
import type CorvaneMap from '../map'
import tellOnMap from '../map/tellOnMap'
import jsapi from '../nls/jsapi'
import sketch from './sketch'

/** Says what failed, and keeps the shapes of the work on the map until it is tried again or given up. */
export default function offerAgain(
  map: CorvaneMap,
  text: string,
  shapes: Geometry[],
  tryAgain: () => void,
  giveUp?: () => void,
): void {
  const { NLS_tryAgain, NLS_discard } = jsapi.widgets.editor.saving
  const kept = handles(sketch(map, shapes), keepPage())
  const actions = {
    [NLS_tryAgain]: () => {
      kept.remove()
      tryAgain()
    },
    [NLS_discard]: () => {
      kept.remove()
      giveUp?.()
    },
  }
  tellOnMap(map, text, { actions })
}
