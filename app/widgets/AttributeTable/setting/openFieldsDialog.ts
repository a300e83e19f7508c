import type CheckBox from 'kesto/controls/CheckBox'
import Message from 'kesto/controls/Message'
import Popup, { okAndCancel } from 'kesto/controls/Popup'
import SimpleTable from 'kesto/controls/SimpleTable'
import type { FieldRecord } from '../AttributeTableConfig'
import type texts from './nls/strings.json'

/** Opens a dialog to select, rename, and sort the columns of a layer's table. */
export default function openFieldsDialog(
  nls: typeof texts,
  fields: FieldRecord[],
  onSave: (fields: FieldRecord[]) => void,
): Popup {
  const keepOneVisible = (_row: HTMLTableRowElement, box: CheckBox) => {
    if (table.getData().some(({ show }) => show)) return
    new Message({ text: nls.fieldCheckWarning })
    box.check()
  }
  const table = new SimpleTable<FieldRecord>({
    autoHeight: false,
    style: 'height: 300px; max-height: 300px',
    fields: [
      {
        name: 'show',
        title: nls.fieldVisibility,
        type: 'checkbox',
        class: 'show',
        width: 130,
        onChange: keepOneVisible,
      },
      { name: 'name', title: nls.fieldName, type: 'text' },
      { name: 'alias', title: nls.fieldAlias, type: 'text', editable: true },
      {
        name: 'actions',
        title: nls.fieldActions,
        type: 'actions',
        class: 'symbol',
        width: 90,
        actions: ['up', 'down'],
      },
    ],
    toRow: ({ show = true, name, alias }) => ({ show, name, alias: alias || name }),
  })
  table.setValue(fields)
  const popup = new Popup({
    title: nls.configureLayerFields,
    width: 640,
    maxHeight: 600,
    autoHeight: true,
    content: table,
    buttons: okAndCancel(nls, () => {
      onSave(table.getData().map(({ show, name, alias }) => ({ show, name, alias }) as FieldRecord))
      popup.close()
    }),
  })
  return popup
}
