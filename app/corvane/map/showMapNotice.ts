import type Handle from 'toolkit/Handle'
import make from 'toolkit/make'
import type CorvaneMap from '../map'
import jsapi from '../nls/jsapi'
import addNotice from './addNotice'

interface NoticeOptions {
  /** Buttons by their labels; each also closes the notice. Without any, there is a button that just closes it. */
  actions?: Record<string, () => void>
  /** For progress messages: they have no button to close them. */
  isStatus?: boolean
}

/** Shows a notice at the bottom of the map, above all else, until the user closes it or its handle is removed. */
export default function showMapNotice(
  map: CorvaneMap,
  textContent: string,
  { actions, isStatus }: NoticeOptions = {},
): Handle {
  const buttons = actions ?? (isStatus ? {} : { [jsapi.common.close]: () => {} })
  const notice = make('div', 'notice', { role: isStatus ? 'status' : 'alert' })
  notice.append(make('p', '', { textContent }))
  const handle = addNotice(map, notice)
  // A notice without actions replaces earlier ones with the same text.
  if (!actions)
    for (const other of [...notice.parentElement!.children])
      if (other !== notice && other.firstChild?.textContent === textContent) other.remove()
  for (const [label, action] of Object.entries(buttons)) {
    const onclick = () => {
      handle.remove()
      action()
    }
    notice.append(make('button', '', { type: 'button', textContent: label, onclick }))
  }
  return handle
}
