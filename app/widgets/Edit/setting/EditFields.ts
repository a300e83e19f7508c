import Popup, { okAndCancel } from 'kesto/controls/Popup'
import SimpleTable from 'kesto/controls/SimpleTable'
import Control from 'toolkit/Control'
import type { FieldEntry, LayerEntry } from '../EditConfig'
import type texts from './nls/strings.json'

type Row = HTMLTableRowElement

/** Sets which fields of a layer are shown and editable, their labels, and their order. */
export default class EditFields extends Control {
  #table: SimpleTable<FieldEntry>

  constructor(private options: { nls: typeof texts; _layerInfo: LayerEntry }) {
    super({ baseClass: 'kesto-widget-edit-setting-fields' })
    const { nls, _layerInfo } = options
    this.#table = this.own(
      new SimpleTable<FieldEntry>({
        selectable: false,
        autoHeight: false,
        style: 'height: 300px; max-height: 300px',
        fields: [
          {
            name: 'visible',
            title: nls.display,
            type: 'checkbox',
            class: 'display',
            width: 120,
            onChange: (row) => this._onDisplayFieldChanged(row),
          },
          {
            name: 'isEditable',
            title: nls.edit,
            type: 'checkbox',
            class: 'editable',
            width: 150,
            onChange: (row) => this._onIsEditableFieldChanged(row),
          },
          { name: 'fieldName', title: nls.editpageName, type: 'text' },
          { name: 'label', title: nls.editpageAlias, type: 'text', editable: true },
          {
            name: 'actions',
            title: nls.actions,
            type: 'actions',
            class: 'actions',
            width: 90,
            actions: ['up', 'down'],
          },
        ],
        toRow: ({ visible, isEditable, fieldName, label }) => ({ visible, isEditable, fieldName, label }),
      }),
    ).placeAt(this.domNode)
    this.#table.setValue(_layerInfo.fieldInfos)
  }

  popupEditPage(): Popup {
    const popup = new Popup({
      title: this.options.nls.configureFields,
      content: this,
      width: 640,
      maxHeight: 600,
      autoHeight: true,
      buttons: okAndCancel(kestoNls.common, () => {
        this._resetFieldInfos()
        popup.close()
      }),
    })
    return popup
  }

  _resetFieldInfos(): void {
    this.options._layerInfo.fieldInfos = this.#table
      .getData()
      .map(
        ({ fieldName, label, isEditable, visible }) =>
          ({ fieldName, label, isEditable, visible }) as FieldEntry,
      )
  }

  /** Editable fields are always visible. */
  private _onDisplayFieldChanged(row: Row): void {
    const { visible, isEditable } = this.#table.getRowData(row)!
    if (!visible && isEditable) this.#table.editRow(row, { isEditable: false })
  }

  private _onIsEditableFieldChanged(row: Row): void {
    const { visible, isEditable } = this.#table.getRowData(row)!
    if (!visible && isEditable) this.#table.editRow(row, { visible: true })
  }
}
