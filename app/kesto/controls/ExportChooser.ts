import Control from 'toolkit/Control'
import make from 'toolkit/make'
import type { ExportDataSource, ExportFormat } from '../exportUtils'
import { applyWidgetOptions, type WidgetOptions } from '../utils/widgetOptions'
import './css/exportChooser.css'

export interface ExportChooserOptions extends WidgetOptions {
  dataSource?: ExportDataSource | null
}

// As a popover it stands above the page, whatever panel it was placed in.
const template = `
<div popover="manual">
  <div class="export-mask" data-attach-point="exportMask"></div>
  <div class="export-format" role="menu" aria-label="\${formats}" data-attach-point="exportFormats"></div>
</div>`

const steps: Record<string, number> = { ArrowUp: -1, ArrowDown: 1 }

/** The formats in which something can be exported, beside the button that asks for them. */
export default class ExportChooser extends Control {
  declaredClass = 'kesto.controls.ExportChooser'
  nls = kestoNls.exportTo
  dataSource: ExportDataSource | null
  exportFormats = this.attached('exportFormats')
  exportMask = this.attached('exportMask')
  /** What had the focus before. */
  private opener: Element | null = null

  constructor({ dataSource = null, ...options }: ExportChooserOptions = {}, node?: HTMLElement | string) {
    super({ template, texts: kestoNls.exportTo, baseClass: 'kesto-export-chooser' }, node)
    applyWidgetOptions(this, options)
    this.dataSource = dataSource
    const formats = dataSource?.getSupportExportFormats() ?? []
    if (!formats.length) return
    this.initFormats(formats)
    this.listen(this.exportFormats, 'click', (event) => this.choose(event))
    this.listen(this.exportMask, 'click', () => this.hide())
    this.listen(this.domNode, 'keydown', (event) => this.press(event))
  }

  initFormats(formats: { value: ExportFormat; label: string }[]): void {
    for (const { value, label } of formats) {
      const properties = { type: 'button', role: 'menuitem', textContent: label } as const
      const item = make('button', 'export-item kesto-ellipsis', properties)
      item.dataset['value'] = value
      this.exportFormats.append(item)
    }
  }

  /** Opens below a place of the window, centred on it as far as the window's sides let it. */
  show(x: number, y: number): void {
    const { domNode } = this
    this.opener = document.activeElement
    domNode.showPopover()
    const { width } = domNode.getBoundingClientRect()
    const left = Math.max(0, Math.min(x - width / 2, innerWidth - width))
    Object.assign(domNode.style, { left: `${left}px`, top: `${y}px` })
    this.items[0]?.focus({ preventScroll: true })
  }

  hide(): void {
    const hadFocus = this.domNode.contains(document.activeElement)
    this.domNode.hidePopover()
    if (hadFocus && this.opener instanceof HTMLElement) this.opener.focus({ preventScroll: true })
  }

  private get items(): HTMLElement[] {
    return [...this.exportFormats.querySelectorAll<HTMLElement>('.export-item')]
  }

  private choose(event: MouseEvent): void {
    event.preventDefault()
    event.stopPropagation()
    const item = (event.target as Element).closest<HTMLElement>('.export-item')
    if (!item) return
    this.hide()
    this.dataSource?.setFormat(item.dataset['value'] as ExportFormat)
    this.dataSource?.download()
  }

  private press(event: KeyboardEvent): void {
    const step = steps[event.key]
    if (event.key === 'Escape' || event.key === 'Tab') this.hide()
    else if (step) {
      const { items } = this
      const at = items.indexOf(document.activeElement as HTMLElement) + step
      items.at(at % items.length)?.focus()
    } else return
    event.preventDefault()
    event.stopPropagation()
  }
}
