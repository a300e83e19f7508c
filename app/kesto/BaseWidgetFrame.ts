import Control from 'toolkit/Control'
import { stripHTML } from 'toolkit/html'
import make from 'toolkit/make'
import type BaseWidget from './BaseWidget'
import showFailure from './utils/showFailure'

/** Holds one widget in a panel, and a loading indicator until the widget is there. */
export default class BaseWidgetFrame extends Control {
  widget?: BaseWidget
  loading?: Control

  constructor(options: { widget?: BaseWidget; template?: string; texts?: object; baseClass?: string } = {}) {
    super({
      template: options.template,
      texts: options.texts,
      baseClass: `kesto-widget-frame kesto-container ${options.baseClass ?? ''}`,
    })
    if (options.widget) this.setWidget(options.widget)
  }

  override startup(): void {
    super.startup()
    this.widget?.startup()
  }

  override resize(): void {
    if (this.widget && this.widget.state !== 'closed') this.widget.resize()
  }

  setLoading(loading: Control): void {
    this.loading?.destroy()
    this.loading = loading
    this.containerNode.querySelector(':scope > .kesto-widget-failure')?.remove()
    loading.placeAt(this.containerNode)
  }

  getWidget(): BaseWidget | undefined {
    return this.widget
  }

  setWidget(widget: BaseWidget): void {
    this.widget = widget
    this.loading?.destroy()
    this.loading = undefined
    this.containerNode.append(widget.domNode)
    this.resize()
  }

  /** The name that the style sheet shows above the widget. */
  setLabel(label: string): void {
    this.domNode.role = 'group'
    this.domNode.ariaLabel = stripHTML(label)
  }

  /** Shows why the widget can't be loaded, and offers to try again. */
  showFailure(text: string, tryAgain: () => void): void {
    this.loading?.destroy()
    this.loading = undefined
    const note = make('p', 'kesto-widget-failure', { role: 'alert' })
    showFailure(note, text, tryAgain)
    this.containerNode.replaceChildren(note)
  }

  override destroy(): void {
    try {
      if (this.widget && !this.widget.destroyed) this.widget.destroy()
    } catch (error) {
      console.error(`destroy widget error. widget: [${this.widget?.uri}], ${(error as Error).stack}`)
    }
    this.loading?.destroy()
    super.destroy()
  }
}
