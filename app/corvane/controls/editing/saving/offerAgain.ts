import { handles, listen } from 'toolkit/Handle'
import type Geometry from '../../../geometry/Geometry'
import type CorvaneMap from '../../../map'
import jsapi from '../../../nls/jsapi'
import sketch from './sketch'
import tellOnMap from './tellOnMap'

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

/** The page isn't closed without a question. */
export function keepPage() {
  return listen(window, 'beforeunload', (event) => event.preventDefault())
}
