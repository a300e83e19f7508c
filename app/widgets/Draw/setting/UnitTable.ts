/*
 * Lets users build an ordered list of units in a table with one select per row. The selects are
 * the only record of the chosen units: the value, the unused units and the other cells are all
 * derived from them. So whatever adds or removes a row or changes its unit must be followed by
 * `refresh`, which updates the options, the texts and the add button together.
 */
import SimpleTable from 'kesto/controls/SimpleTable'
import setAriaDisabled from 'kesto/utils/setAriaDisabled'
import Control from 'toolkit/Control'
import make from 'toolkit/make'
import type { UnitChoice } from '../units'
import type texts from './nls/strings.json'
import type { UnitEntry } from './unitEntries'

/**
 * The backslash keeps JavaScript from filling in the placeholder here, so that the control can do
 * it with its `texts`.
 */
const template = `
<div>
  <button type="button" class="add-with-icon" data-attach-point="add"><span class="kesto-icon kesto-icon-add"></span>\${add}</button>
  <div data-attach-point="table"></div>
</div>`

type Row = HTMLTableRowElement

/** An ordered list of units, each of which can be added only once. */
export default class UnitTable extends Control {
  private table: SimpleTable
  /**
   * Field initializers run right after `super()`, when the template has been passed on, so the
   * constructor can use the button below.
   */
  private addButton = this.attached('add')

  constructor(
    private units: UnitEntry[],
    addLabel: string,
    private nls: typeof texts,
  ) {
    super({ template, texts: { add: addLabel }, baseClass: 'units' })
    // The name is also the key of the title in the texts and the CSS class of the column.
    const column = (name: 'label' | 'abbr' | 'conversion') => ({ name, title: nls[name], class: name })
    // The label column has no content of its own, because `add` puts a select into it.
    this.table = this.own(
      new SimpleTable(
        {
          selectable: false,
          fields: [
            { ...column('label'), type: 'empty' },
            { ...column('abbr'), type: 'text', width: 130 },
            { ...column('conversion'), type: 'text', width: 150 },
            {
              name: 'actions',
              title: nls.actions,
              class: 'actions',
              type: 'actions',
              width: 110,
              actions: ['up', 'down', 'delete'],
            },
          ],
        },
        this.attached('table'),
      ),
    )
    // The deleted row's unit is free again, so the other rows must offer it. Moving a row changes
    // no unit and needs no handler.
    this.table.on('row-delete', () => this.refresh())
    this.listen(this.addButton, 'click', () => {
      // Takes the first free unit in the order of `units`. If all are in use, the click does
      // nothing.
      const [next] = this.unusedUnits
      if (next) this.add(next)
    })
  }

  setValue(choices: UnitChoice[] = []): void {
    this.table.clear()
    for (const { unit } of choices) {
      // Unknown units are skipped. The stored abbreviation is ignored, so `getValue` returns the
      // one from the entry.
      const entry = this.units.find(({ value }) => value === unit)
      if (entry) this.add(entry)
    }
    // With no units to add, nothing else would update the button.
    this.refresh()
  }

  getValue(): UnitChoice[] {
    return this.table.getRows().map((row) => {
      const { value, abbr } = this.entryOf(row)
      return { unit: value, abbr }
    })
  }

  private get unusedUnits(): UnitEntry[] {
    const used = this.table.getRows().map((row) => selectIn(row).value)
    return this.units.filter(({ value }) => !used.includes(value))
  }

  private entryOf(row: Row): UnitEntry {
    // Always finds an entry, because the options are made only from `units`.
    return this.units.find(({ value }) => value === selectIn(row).value)!
  }

  private add(entry: UnitEntry): void {
    const { tr } = this.table.addRow({})
    const select = make('select', 'kesto-input', { ariaLabel: this.nls.label })
    // The select needs its unit before `refresh`, which reads the unit of every row, including
    // this one.
    select.add(createOption(entry))
    select.addEventListener('change', () => this.refresh())
    tr!.cells[0]!.append(select)
    this.refresh()
  }

  /** Each row offers its own unit and those that no other row uses. */
  private refresh(): void {
    // Read once for all rows: replacing the options below leaves each row's unit as it was.
    const { unusedUnits } = this
    for (const row of this.table.getRows()) {
      const entry = this.entryOf(row)
      // The row's own unit must come first, because a select with new options falls back to the
      // first one. If feet and meters are in use, the row for meters offers meters, kilometers,
      // miles and yards.
      selectIn(row).replaceChildren(...[entry, ...unusedUnits].map(createOption))
      this.table.editRow(row, { abbr: entry.abbr, conversion: entry.conversion })
    }
    setAriaDisabled(this.addButton, !unusedUnits.length)
  }
}

function selectIn(row: Row): HTMLSelectElement {
  return row.querySelector('select')!
}

function createOption({ value, label }: UnitEntry): HTMLOptionElement {
  return new Option(label, value)
}
