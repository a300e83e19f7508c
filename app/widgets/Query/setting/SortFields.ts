import type { FieldJSON } from 'corvane/layers/Field'
import { typesOf } from 'corvane/layers/fieldKinds'
import SimpleTable from 'kesto/controls/SimpleTable'
import createSelectColumn from 'kesto/controls/simpleTable/createSelectColumn'
import readSortEntry from 'rules/where/readSortEntry'
import Control from 'toolkit/Control'
import type texts from './nls/strings.json'

const sortableTypes = [
  'corvaneFieldTypeOID',
  ...(['string', 'date', 'number'] as const).flatMap((kind) => typesOf(kind)),
]

const template = `
<div class="kesto-setting-rows">
  <p>\${configureFieldsTip}</p>
  <button type="button" class="kesto-btn" data-attach-point="btnAdd">\${addSorting}</button>
  <div data-attach-point="table"></div>
</div>`

/** Lets the user select and order the fields to sort by. Each field can be used only once. */
export default class SortFields extends Control {
  private names: string[]
  private btnAdd = this.attached<HTMLButtonElement>('btnAdd')
  private table: SimpleTable

  constructor(
    private nls: typeof texts,
    fields: FieldJSON[],
    orderByFields: string[],
  ) {
    super({ template, texts: nls, baseClass: 'kesto-query-setting-sort-fields' })
    const sortableFields = fields.filter(({ type }) => sortableTypes.includes(type))
    this.names = sortableFields.map(({ name }) => name)
    const labels = Object.fromEntries(sortableFields.map(({ name, alias }) => [name, alias || name]))
    const { ascending, descending, field, sortingOrder, actions } = nls
    const directions = { ASC: ascending, DESC: descending }
    this.table = this.own(
      new SimpleTable(
        {
          selectable: false,
          fields: [
            { name: 'sortTip', title: '', type: 'text', width: 90 },
            createSelectColumn({ name: 'fieldName', title: field }, labels),
            createSelectColumn({ name: 'sortType', title: sortingOrder, width: 140 }, directions),
            {
              name: 'actions',
              title: actions,
              type: 'actions',
              width: 110,
              actions: ['up', 'down', 'delete'],
            },
          ],
        },
        this.attached('table'),
      ),
    )
    for (const { name, direction } of orderByFields.map(parseSortEntry))
      if (this.names.includes(name)) this.table.addRow({ fieldName: name, sortType: direction })
    for (const event of ['row-up', 'row-down', 'row-delete'] as const)
      this.table.on(event, () => this.update())
    this.listen(this.table.domNode, 'change', () => this.update())
    this.listen(this.btnAdd, 'click', () => {
      this.table.addRow({ fieldName: this.unused[0], sortType: 'ASC' })
      this.update()
    })
    this.update()
  }

  getOrderByFields(): string[] {
    return this.table.getData().map(({ fieldName, sortType }) => `${fieldName} ${sortType}`)
  }

  private get unused(): string[] {
    const used = this.table.getData().map(({ fieldName }) => fieldName)
    return this.names.filter((name) => !used.includes(name))
  }

  private update(): void {
    const { unused, nls } = this
    this.btnAdd.disabled = !unused.length
    for (const [index, row] of this.table.getRows().entries()) {
      this.table.editRow(row, { sortTip: index ? nls.thenBy : nls.sortBy })
      const select = row.querySelector<HTMLSelectElement>('.fieldName select')!
      for (const option of select.options)
        option.hidden = option.disabled = !option.selected && !unused.includes(option.value)
    }
  }
}

/** Reads an entry such as "NAME desc". */
export function parseSortEntry(entry: string): { name: string; direction: 'ASC' | 'DESC' } {
  const { name, descending } = readSortEntry(entry)
  return { name, direction: descending ? 'DESC' : 'ASC' }
}
