import Filter from '../controls/Filter'
import Message from '../controls/Message'
import Popup, { okAndCancel } from '../controls/Popup'
import type { FilteredLayer } from './FilterFields'
import type { FilterObject } from './FilterObject'

interface Texts {
  title: string
  /** Shown while there is no expression. */
  noFilterTip: string
  /** Shown if the user clicks OK while the expression is incomplete. */
  setFilterTip: string
}

/** Opens a dialog for editing a layer's filter. `onSave` only gets complete filters. */
export default function openFilterDialog(
  { title, noFilterTip, setFilterTip }: Texts,
  url: string,
  filter: FilterObject | null,
  layer: FilteredLayer,
  onSave: (filter: FilterObject) => void,
): Popup {
  const editor = new Filter({ noFilterTip })
  const popup = new Popup({
    title,
    width: 720,
    height: 440,
    content: editor,
    buttons: okAndCancel(kestoNls.common, () => {
      const edited = editor.toJson()
      if (!edited?.expr) {
        new Message({ text: setFilterTip })
        return
      }
      popup.close()
      onSave(edited)
    }),
  })
  popup.own(editor)
  const buildPromise = filter?.parts.length
    ? editor.buildByFilterObj(url, structuredClone(filter), layer)
    : editor.buildByExpr(url, null, layer)
  // The editor shows the error itself.
  buildPromise.catch(() => undefined)
  return popup
}
