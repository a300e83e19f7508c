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
export default function showWaitingWork(map: CorvaneMap, waiting: Map<string, number>): Handle {
  const { NLS_waitsFor } = jsapi.widgets.editor.saving
  return handles(
    ...[...waiting].map(([user, number]) =>
      showMapNotice(
        map,
        substitute(
          { user: isolateText(user), count: numberFormat({}).format(number) },
          formFor(number, NLS_waitsFor),
        ),
      ),
    ),
  )
}
