import Filter from 'kesto/controls/Filter'
import Message from 'kesto/controls/Message'
import Popup from 'kesto/controls/Popup'
import type { FilteredLayer } from 'kesto/filter/FilterFields'
import type { FilterObject } from 'kesto/filter/FilterObject'
import { hasClause } from './entries'
import type texts from './nls/strings.json'

/** Edits a layer's filter in a dialog, which only hands on one that is complete. */
export default function openFilterDialog(
  nls: typeof texts,
  url: string,
  filter: FilterObject,
  layer: FilteredLayer,
  take: (filter: FilterObject) => void,
): Popup {
  const { parts } = filter
  const isOdd = !parts.length && hasClause(filter)
  const editor = new Filter({ noFilterTip: isOdd ? nls.oddFilterTip : nls.noFilterTip })
  const popup = new Popup({
    ...{ titleLabel: nls.addFilterTip, width: 720, height: 440, content: editor },
    buttons: [
      {
        label: nls.ok,
        onClick: () => {
          const edited = editor.toJson()
          if (!edited?.expr) {
            new Message({ message: nls.setFilterTip })
            return
          }
          popup.close()
          take(edited)
        },
      },
      { label: nls.cancel, classNames: ['kesto-btn-vacation'] },
    ],
  })
  popup.own(editor)
  const built = parts.length
    ? editor.buildByFilterObj(url, structuredClone(filter), layer)
    : editor.buildByExpr(url, null, layer)
  // The editor says it itself.
  built.catch(() => undefined)
  return popup
}
