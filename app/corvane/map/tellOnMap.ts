import type Handle from 'toolkit/Handle'
import make from 'toolkit/make'
import type CorvaneMap from '../map'
import jsapi from '../nls/jsapi'
import showNotice from './showNotice'

interface NoticeOptions {
  /** By their texts; each also takes the notice away. Without any it can be closed. */
  actions?: Record<string, () => void>
  /** For what is only on its way. */
  isStatus?: boolean
}

/** Says something at the foot of the map, above all else there, until it is dealt with or its handle removed. */
export default function tellOnMap(
  map: CorvaneMap,
  textContent: string,
  { actions, isStatus }: NoticeOptions = {},
): Handle {
  const buttons = actions ?? (isStatus ? {} : { [jsapi.common.close]: () => {} })
  const notice = make('div', 'notice', { role: isStatus ? 'status' : 'alert' })
  notice.append(make('p', '', { textContent }))
  const handle = showNotice(map, notice)
  // What only needs to be read isn't said twice.
  if (!actions)
    for (const other of [...notice.parentElement!.children])
      if (other !== notice && other.firstChild?.textContent === textContent) other.remove()
  for (const [name, act] of Object.entries(buttons)) {
    const onclick = () => {
      handle.remove()
      act()
    }
    notice.append(make('button', '', { type: 'button', textContent: name, onclick }))
  }
  return handle
}
