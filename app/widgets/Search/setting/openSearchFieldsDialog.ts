import CheckBox from 'kesto/controls/CheckBox'
import Popup from 'kesto/controls/Popup'
import make from 'toolkit/make'
import { escapeHTML } from 'toolkit/template'
import type texts from './nls/strings.json'
import type { Field } from './QuerySourceSetting'

/** Lets the user select the fields to search. `onSelect` receives them in the layer's order. */
export default function openSearchFieldsDialog(
  nls: typeof texts,
  fields: Field[],
  searched: string[],
  onSelect: (names: string[]) => void,
): Popup {
  const content = make('div', 'kesto-widget-search-query-source-setting-fields')
  const boxes = fields.map(({ name, alias }) => {
    const text = alias || name
    const box = new CheckBox({
      class: 'fields-checkbox',
      label: escapeHTML(text),
      checked: searched.includes(name),
    })
    box.domNode.title = text
    content.append(box.domNode)
    return { name, box }
  })
  const popup = new Popup({
    title: nls.setSearchFields,
    width: 640,
    maxHeight: 600,
    autoHeight: true,
    content,
    buttons: [
      {
        label: nls.ok,
        onClick: () => {
          onSelect(boxes.filter(({ box }) => box.getValue()).map(({ name }) => name))
          popup.close()
        },
      },
      { label: nls.cancel, classNames: ['kesto-btn-vacation'] },
    ],
  })
  for (const { box } of boxes) popup.own(box)
  return popup
}
