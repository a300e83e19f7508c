import type { SettingOptions } from 'kesto/BaseWidgetSetting'
import SimpleTable from 'kesto/controls/SimpleTable'
import EntryEditor from 'kesto/EntryEditor'
import type { EnrichField } from '../DarUzuzurConfig'
import type { LayerItem } from '../mapLayers'
import type texts from './nls/strings.json'

interface Options extends SettingOptions {
  layer: LayerItem
  fields: EnrichField[]
}

/** Selects the fields that a layer adds to the points, with their titles and order. */
export default class FieldsEditor extends EntryEditor<typeof texts & Record<'ok' | 'cancel', string>> {
  static override templateString = `
    <div class="kesto-setting-rows">
      <p>\${nls.fieldTable.label}</p>
      <div data-attach-point="tableFieldInfos"></div>
    </div>`

  private table: SimpleTable

  constructor(options: Options) {
    super(options)
    const { colAppend, colName, colAlias, colOrder } = this.nls.fieldTable
    this.table = this.own(
      new SimpleTable(
        {
          selectable: false,
          fields: [
            { name: 'isAppended', title: colAppend, type: 'checkbox', class: 'appended', width: 110 },
            { name: 'fieldName', title: colName, type: 'text' },
            { name: 'label', title: colAlias, type: 'text', editable: true },
            { name: 'order', title: colOrder, type: 'actions', actions: ['up', 'down'], width: 110 },
          ],
        },
        this.attached('tableFieldInfos'),
      ),
    )
    const { layer, fields } = options
    // If the layer can't be described now, list only the fields that were selected before.
    const available = layer.children.length
      ? layer.children
      : fields.map(({ fieldName: name, label }) => ({ name, label }))
    for (const { name, label } of available) {
      const selected = fields.find(({ fieldName }) => fieldName === name)
      this.table.addRow({ isAppended: !!selected, fieldName: name, label: selected?.label ?? label })
    }
  }

  override startup(): void {
    super.startup()
    this.allowOk(true)
  }

  getValue(): EnrichField[] {
    return this.table
      .getData()
      .filter(({ isAppended }) => isAppended)
      .map(({ fieldName, label }) => ({ fieldName, label }) as EnrichField)
  }
}
