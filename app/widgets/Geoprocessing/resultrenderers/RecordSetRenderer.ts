import fieldText, { formatFor } from 'corvane/layers/fieldText'
import type FeatureSet from 'corvane/tasks/FeatureSet'
import Grid, { type GridColumn } from 'kesto/controls/Grid'
import MemoryStore from 'kesto/controls/grid/MemoryStore'
import Popup from 'kesto/controls/Popup'
import LayerInfos from 'kesto/LayerInfos/LayerInfos'
import { stripHTML } from 'toolkit/html'
import make from 'toolkit/make'
import BaseResultRenderer, { type RendererArguments } from '../BaseResultRenderer'
import type { RecordSetDescription, ShownField } from '../GPWidgetConfig'

const template = `
<div>
  <div class="control-bar">
    <button type="button" class="tool export" title="\${nls.exportOutput}" hidden data-attach-point="exportNode"></button>
    <button type="button" class="tool enlarge" title="\${nls.enlargeView}" data-attach-point="magnifyNode"></button>
  </div>
  <div class="table-area" data-attach-point="tableNode"></div>
</div>`

/** Shows records in a table. */
export default class RecordSetRenderer extends BaseResultRenderer {
  #grid: Grid

  constructor(args: RendererArguments & { value: FeatureSet }) {
    super(args, { template, baseClass: 'kesto-gp-renderer-table' })
    const { param, config } = this
    const { value } = args
    const fields = this.#fieldsOf(value)
    const title = param.label || param.name
    if (config.shareResults) void this.#share(value, fields, title)
    const records = value.features.map(({ attributes }) => attributes)
    this.offerExport(this.attached('exportNode'), {
      type: 'table',
      filename: param.name,
      data: { fields, datas: records },
    })
    this.listen(this.attached('magnifyNode'), 'click', () => this.magnifyTable())
    const columns = fields.map(({ name, alias, type }): GridColumn => {
      // Use one format for the whole column: 2,500 above 18,500.
      const format = formatFor(
        records.map((record) => record[name]),
        { name, type },
      )
      return {
        field: name,
        label: alias || name,
        sortable: true,
        align: /Integer|Double|Single/.test(type ?? '') ? 'end' : undefined,
        get: (row) => fieldText(row, name, value, format),
      }
    })
    // Identify rows by their number, because joined records can have the same ID.
    let rowNumberField = '#'
    while (fields.some(({ name }) => name === rowNumberField)) rowNumberField += '#'
    const rows = records.map((record, index) => ({ ...record, [rowNumberField]: index }))
    const { noItems: empty } = kestoNls.itemSelector
    const store = new MemoryStore(rows, rowNumberField)
    this.#grid = this.own(new Grid({ label: title, columns, store, empty }))
    const tableNode = this.attached('tableNode')
    tableNode.style.setProperty('--rows', String(rows.length))
    this.#grid.placeAt(tableNode)
  }

  override startup(): void {
    super.startup()
    this.#grid.startup()
  }

  /** Shows the table in a pop-up that covers most of the page. */
  magnifyTable(): void {
    const { tooltip, label } = this.param
    const content = make('div', 'gp-table-magnified')
    content.append(this.#grid.domNode)
    const popup = new Popup({
      title: tooltip || stripHTML(label),
      content,
      container: document.getElementById(kestoConfig.mainPageId) ?? document.body,
      getSize: (page) => ({ width: page.clientWidth * 0.9, maxHeight: page.clientHeight * 0.9 }),
      onClose: () => {
        this.attached('tableNode').append(this.#grid.domNode)
        this.#grid.resize()
      },
    })
    this.own({ remove: () => popup.destroy() })
    this.#grid.resize()
  }

  #fieldsOf({ fields, features }: FeatureSet): ShownField[] {
    const { output } = (this.param.defaultValue ?? {}) as RecordSetDescription
    if (!this.config.useDynamicSchema && output?.fields?.length) return output.fields
    return fields ?? Object.keys(features[0]?.attributes ?? {}).map((name) => ({ name }))
  }

  /** Makes the table available to other tools. */
  async #share(featureSet: FeatureSet, fields: ShownField[], title: string): Promise<void> {
    const { map } = this
    const model = await LayerInfos.getInstance(map, map.itemInfo)
    const featureCollectionData = { layerDefinition: { fields }, featureSet }
    if (!this.destroyed) model.addTable({ featureCollectionData, title } as never)
  }
}
