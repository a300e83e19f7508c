import type { ChartKind } from 'kesto/controls/Chart'
import TooltipDialog from 'kesto/controls/TooltipDialog'
import Control from 'toolkit/Control'
import type { ChartRecord } from '../ChartConfig'
import Parameters from '../common/Parameters'
import type texts from './nls/strings.json'

type Records = Partial<Record<ChartKind, ChartRecord>>

const kinds: ChartKind[] = ['column', 'pie', 'bar', 'line']

const template = `
<div role="group" aria-label="\${chartType}">
  ${kinds
    .map(
      (kind) => `
  <div class="kind ${kind}">
    <label><input type="checkbox" data-attach-point="${kind}"><span class="picture"></span>\${${kind}}</label>
    <button type="button" class="options" aria-haspopup="dialog" hidden data-attach-point="${kind}Options"></button>
  </div>`,
    )
    .join('')}
  <p class="quiet" data-attach-point="pieTipNode" hidden>\${pieTip}</p>
</div>`

/** Check boxes for the chart types. Each one that is selected has a button for its options. */
export default class ChartKinds extends Control<{ change: { kindToShow?: ChartKind } }> {
  private parameters: Record<ChartKind, Parameters>
  private dialogs: Record<ChartKind, TooltipDialog>

  constructor(
    private nls: typeof texts,
    node?: HTMLElement | null,
  ) {
    super({ template, texts: nls, baseClass: 'chart-kinds' }, node)
    this.parameters = createByKind((type) => this.own(new Parameters({ type, nls, isInWidget: true })))
    this.dialogs = createByKind((kind) => this.makeDialog(kind))
    for (const kind of kinds) {
      this.parameters[kind].on('change', () => this.emit('change', { kindToShow: kind }))
      this.listen(this.getCheckBox(kind), 'change', () => this.toggle(kind))
    }
  }

  /** The options of the selected chart types. */
  getValue(): Records {
    const selected = kinds.filter((kind) => this.getCheckBox(kind).checked)
    return Object.fromEntries(selected.map((kind) => [kind, this.parameters[kind].getConfig()]))
  }

  setValue(records: Records): void {
    for (const kind of kinds) {
      const record = records[kind]
      this.getCheckBox(kind).checked = !!record
      this.attached(`${kind}Options`).hidden = !record
      if (record) this.parameters[kind].setConfig(record)
      else this.parameters[kind].reset()
    }
  }

  /** One series has a single color, several have a palette. A pie chart always has a palette, and only one series. */
  adaptToSeries({ isSingle, allowsPie }: { isSingle: boolean; allowsPie: boolean }): void {
    for (const control of Object.values(this.parameters)) {
      if (isSingle) control.showSingleColor()
      else control.showMultiColor()
    }
    const pie = this.getCheckBox('pie')
    pie.disabled = !allowsPie
    this.attached('pieTipNode').hidden = allowsPie
    if (allowsPie) return
    pie.checked = false
    this.attached('pieOptions').hidden = true
  }

  focus(): void {
    this.getCheckBox('column').focus()
  }

  private getCheckBox(kind: ChartKind): HTMLInputElement {
    return this.attached<HTMLInputElement>(kind)
  }

  private makeDialog(kind: ChartKind): TooltipDialog {
    const label = this.nls.optionsOf.replace('${type}', this.nls[kind])
    const dialog = this.own(new TooltipDialog({ content: this.parameters[kind], label }))
    const button = this.attached(`${kind}Options`)
    Object.assign(button, { title: label, ariaLabel: label })
    dialog.on('open', () => button.classList.add('selected'))
    dialog.on('close', () => button.classList.remove('selected'))
    this.listen(button, 'click', () => dialog.toggle(button))
    return dialog
  }

  private toggle(kind: ChartKind): void {
    const isSelected = this.getCheckBox(kind).checked
    const button = this.attached(`${kind}Options`)
    if (!isSelected) this.dialogs[kind].close()
    button.hidden = !isSelected
    if (isSelected) this.dialogs[kind].open(button)
    this.emit('change', { kindToShow: isSelected ? kind : undefined })
  }
}

function createByKind<T>(make: (kind: ChartKind) => T): Record<ChartKind, T> {
  return Object.fromEntries(kinds.map((kind) => [kind, make(kind)])) as Record<ChartKind, T>
}
