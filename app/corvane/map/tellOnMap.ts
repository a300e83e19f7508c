import '../css/mapNotices.css'
import type Handle from 'toolkit/Handle'
import make from 'toolkit/make'
import type CorvaneMap from '../map'
import jsapi from '../nls/jsapi'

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
  const { root } = map
  const box = root.querySelector<HTMLElement>('.corvaneMapNotices') ?? make('div', 'corvaneMapNotices')
  const buttons = actions ?? (isStatus ? {} : { [jsapi.common.close]: () => {} })
  // What only needs to be read isn't said twice.
  if (!actions)
    for (const other of [...box.children]) if (other.firstChild?.textContent === textContent) other.remove()
  const notice = make('div', 'notice', { role: isStatus ? 'status' : 'alert' })
  const remove = () => {
    notice.remove()
    if (!box.childElementCount) box.remove()
  }
  notice.append(make('p', '', { textContent }))
  for (const [name, act] of Object.entries(buttons)) {
    const onclick = () => {
      remove()
      act()
    }
    notice.append(make('button', '', { type: 'button', textContent: name, onclick }))
  }
  box.append(notice)
  root.append(box)
  // Panels may cover much of the map.
  const { left, top, width, height } = map.seenBox
  Object.assign(box.style, {
    left: `${left}px`,
    width: `${width}px`,
    bottom: `${map.height - top - height}px`,
  })
  return { remove }
}
