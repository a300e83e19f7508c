import Control from 'toolkit/Control'
import make from 'toolkit/make'
import { getRandomString } from '../utils/texts'
import { applyWidgetOptions, type WidgetOptions } from '../utils/widgetOptions'
import './css/layerSource.css'

/** What the user selected from the map, from a portal, or by URL. */
export interface SourceItem {
  name: string
  url?: string
  definition?: object
}

export type SourceType = 'map' | 'portal' | 'url'

export interface Source<Item> {
  label: string
  /** Tells the user what to do. */
  tip: string
  /** Tells the user what to do after the first step. */
  nextTip?: string
  chooser: Control & { getSelectedItems(): Item[] }
  onShow?(): void
}

const template = `
<div>
  <div class="sources" role="radiogroup" data-attach-point="sourcesNode"></div>
  <p class="operation-tip" role="status" data-attach-point="tipNode"></p>
</div>`

/**
 * Lets the user select the same thing from several sources, such as the map or a URL. One source is visible, and each
 * keeps its state.
 */
export default abstract class SourcePicker<Item extends SourceItem> extends Control<{
  ok: [items: Item[]]
  cancel: []
}> {
  #sources: Map<SourceType, Source<Item> & { radio: HTMLInputElement; currentTip: string }>

  constructor(
    sources: Partial<Record<SourceType, Source<Item>>>,
    { label, ...options }: WidgetOptions & { label?: string },
    node?: HTMLElement | string | null,
  ) {
    super({ template, baseClass: 'kesto-source-picker' }, node)
    applyWidgetOptions(this, options)
    this.attached('sourcesNode').ariaLabel = label ?? ''
    const name = `sourceRadios_${getRandomString()}`
    this.#sources = new Map(
      (Object.entries(sources) as [SourceType, Source<Item>][]).map(([value, source]) => {
        const radio = make('input', '', { type: 'radio', name, value })
        return [value, { ...source, radio, currentTip: source.tip }]
      }),
    )
    for (const source of this.#sources.values()) this.addSource(source)
    this.#sources.values().next().value!.radio.checked = true
    this.showSource()
  }

  override startup(): void {
    if (this.started) return
    super.startup()
    for (const { chooser } of this.#sources.values()) chooser.startup()
  }

  getSelectedRadioType(): SourceType | undefined {
    return [...this.#sources].find(([, { radio }]) => radio.checked)?.[0]
  }

  getSelectedItems(): Item[] {
    const type = this.getSelectedRadioType()
    return type ? this.#sources.get(type)!.chooser.getSelectedItems() : []
  }

  private addSource(source: Source<Item> & { radio: HTMLInputElement; currentTip: string }): void {
    const { chooser, radio, label: text, tip, nextTip } = source
    const label = make('label')
    label.append(radio, text)
    this.attached('sourcesNode').append(label)
    this.listen(radio, 'change', () => {
      this.showSource()
      source.onShow?.()
    })

    chooser.domNode.classList.add('source')
    this.own(chooser).placeAt(this)
    const listenToChooser = (type: string, listener: (items: Item[]) => void) =>
      this.own(chooser.on(type, listener))
    const setTip = (newTip: string) => {
      source.currentTip = newTip
      this.showTip()
    }
    listenToChooser('next', () => setTip(`${tip} -> ${nextTip}`))
    listenToChooser('back', () => setTip(tip))
    listenToChooser('ok', (items) => items.length && this.emit('ok', items))
    listenToChooser('cancel', () => this.emit('cancel'))
  }

  private showSource(): void {
    for (const { chooser, radio } of this.#sources.values()) chooser.domNode.hidden = !radio.checked
    this.showTip()
  }

  private showTip(): void {
    const type = this.getSelectedRadioType()
    this.attached('tipNode').textContent = type ? this.#sources.get(type)!.currentTip : ''
  }
}
