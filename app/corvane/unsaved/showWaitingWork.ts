import { numberFormat } from 'toolkit/formats'
import formFor from 'toolkit/formFor'
import type Handle from 'toolkit/Handle'
import { handles } from 'toolkit/Handle'
import isolateText from 'toolkit/isolateText'
import { substitute } from '../lang'
import type CorvaneMap from '../map'
import showMapNotice from '../map/showMapNotice'
import jsapi from '../nls/jsapi'

/** Shows on the map which users have unsaved work, and how much. */
export default function showWaitingWork(map: CorvaneMap, counts: Map<string, number>): Handle {
  const { NLS_waitsFor } = jsapi.widgets.editor.saving
  return handles(
    ...[...counts].map(([user, count]) =>
      showMapNotice(
        map,
        substitute(
          { user: isolateText(user), count: numberFormat({}).format(count) },
          formFor(count, NLS_waitsFor),
        ),
      ),
    ),
  )
}
