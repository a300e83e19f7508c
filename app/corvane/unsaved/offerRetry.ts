import type Handle from 'toolkit/Handle'
import { handles } from 'toolkit/Handle'
import keepPage from 'toolkit/keepPage'
import type Geometry from '../geometry/Geometry'
import type CorvaneMap from '../map'
import sketch from './sketch'
import WaitingWork from './WaitingWork'

/**
 * Shows what failed, and keeps the shapes on the map until the work is sent again or discarded, or the handle is
 * removed. Drafts are sent again only if the user asks (`isAsked`), other work also when the network is back.
 */
export default function offerRetry(
  map: CorvaneMap,
  text: string,
  shapes: Geometry[],
  tryAgain: (isAsked: boolean) => void,
  giveUp?: () => void,
  isDraft = false,
): Handle {
  const kept: Handle = handles(
    sketch(map, shapes),
    keepPage(),
    // Without the map, the work can't be saved, so the browser shouldn't ask before the user leaves the page.
    map.on('unload', () => kept.remove()),
  )
  const waiting = WaitingWork.of(map).add({
    text,
    isDraft,
    tryAgain(isAsked) {
      kept.remove()
      tryAgain(isAsked)
    },
    giveUp() {
      kept.remove()
      giveUp?.()
    },
  })
  return handles(waiting, kept)
}
