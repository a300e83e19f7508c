import confirmUnload from 'toolkit/confirmUnload'
import type Handle from 'toolkit/Handle'
import { handles } from 'toolkit/Handle'
import type Geometry from '../geometry/Geometry'
import type CorvaneMap from '../map'
import showUnsavedShapes from './showUnsavedShapes'
import UnsavedWorkNotice from './UnsavedWorkNotice'

/**
 * Shows what failed, and keeps the shapes on the map until the work is sent again or discarded, or the handle is
 * removed. Drafts are sent again only if the user asks (`isManual`), other work also when the network is back.
 */
export default function offerRetry(
  map: CorvaneMap,
  text: string,
  shapes: Geometry[],
  retry: (isManual: boolean) => void,
  discard?: () => void,
  isDraft = false,
): Handle {
  const resources: Handle = handles(
    showUnsavedShapes(map, shapes),
    confirmUnload(),
    // Without the map, the work can't be saved, so the browser shouldn't ask before the user leaves the page.
    map.on('unload', () => resources.remove()),
  )
  const entry = UnsavedWorkNotice.of(map).add({
    text,
    isDraft,
    tryAgain(isManual) {
      resources.remove()
      retry(isManual)
    },
    discard() {
      resources.remove()
      discard?.()
    },
  })
  return handles(entry, resources)
}
