import Menu from 'toolkit/Menu'
import make from 'toolkit/make'
import type { ExportDataSource, ExportFormat } from '../exportUtils'
import { applyWidgetOptions, type WidgetOptions } from '../utils/widgetOptions'
import './css/exportChooser.css'

export interface ExportChooserOptions extends WidgetOptions {
  dataSource?: ExportDataSource | null
}

const template = `
<div role="menu">
  <div class="export-mask" data-attach-point="exportMask"></div>
  <div class="export-format" data-attach-point="exportFormats"></div>
</div>`

/** A menu of export formats, which opens next to an export button. */
export default class ExportChooser extends Menu {
  declaredClass = 'kesto.controls.ExportChooser'
  nls = kestoNls.exportTo
  dataSource: ExportDataSource | null
  exportFormats = this.attached('exportFormats')
  exportMask = this.attached('exportMask')

  constructor({ dataSource = null, ...options }: ExportChooserOptions = {}, node?: HTMLElement | string) {
    super(kestoNls.exportTo.formats, { template, baseClass: 'kesto-export-chooser' }, node)
    applyWidgetOptions(this, options)
    this.dataSource = dataSource
    const formats = dataSource?.getSupportExportFormats() ?? []
    if (!formats.length) return
    this.initFormats(formats)
    this.listen(this.exportFormats, 'click', (event) => this.handleClick(event))
    this.listen(this.exportMask, 'click', () => this.hide())
  }

  initFormats(formats: { value: ExportFormat; label: string }[]): void {
    for (const { value, label } of formats) {
      const properties = { type: 'button', role: 'menuitem', textContent: label } as const
      const item = make('button', 'export-item kesto-ellipsis', properties)
      item.dataset['value'] = value
      this.exportFormats.append(item)
    }
  }

  /** Opens below a point in the window, centered on it as far as the window's edges allow. */
  show(x: number, y: number): void {
    const { domNode } = this
    this.open()
    const { width } = domNode.getBoundingClientRect()
    const left = Math.max(0, Math.min(x - width / 2, innerWidth - width))
    Object.assign(domNode.style, { left: `${left}px`, top: `${y}px` })
  }

  hide(): void {
    this.close()
  }

  private handleClick(event: MouseEvent): void {
    event.preventDefault()
    event.stopPropagation()
    const item = (event.target as Element).closest<HTMLElement>('.export-item')
    if (!item) return
    this.dataSource?.setFormat(item.dataset['value'] as ExportFormat)
    this.dataSource?.download()
  }
}
