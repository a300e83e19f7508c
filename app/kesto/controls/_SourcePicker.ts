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

export type SourceWay = 'map' | 'portal' | 'url'

export interface Way<Item> {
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
  <div class="ways" role="radiogroup" data-attach-point="waysNode"></div>
  <p class="operation-tip" role="status" data-attach-point="tipNode"></p>
</div>`

/** Several ways to select the same thing, such as from the map or by URL. One is visible, and each keeps its state. */
export default abstract class SourcePicker<Item extends SourceItem> extends Control<{
  ok: [items: Item[]]
  cancel: []
}> {
  #ways: Map<SourceWay, Way<Item> & { radio: HTMLInputElement; currentTip: string }>

  constructor(
    ways: Partial<Record<SourceWay, Way<Item>>>,
    { label, ...options }: WidgetOptions & { label?: string },
    node?: HTMLElement | string | null,
  ) {
    super({ template, baseClass: 'kesto-source-picker' }, node)
    applyWidgetOptions(this, options)
    this.attached('waysNode').ariaLabel = label ?? ''
    const name = `sourceRadios_${getRandomString()}`
    this.#ways = new Map(
      (Object.entries(ways) as [SourceWay, Way<Item>][]).map(([value, way]) => {
        const radio = make('input', '', { type: 'radio', name, value })
        return [value, { ...way, radio, currentTip: way.tip }]
      }),
    )
    for (const way of this.#ways.values()) this.addWay(way)
    this.#ways.values().next().value!.radio.checked = true
    this.showWay()
  }

  override startup(): void {
    if (this.started) return
    super.startup()
    for (const { chooser } of this.#ways.values()) chooser.startup()
  }

  getSelectedRadioType(): SourceWay | undefined {
    return [...this.#ways].find(([, { radio }]) => radio.checked)?.[0]
  }

  getSelectedItems(): Item[] {
    const type = this.getSelectedRadioType()
    return type ? this.#ways.get(type)!.chooser.getSelectedItems() : []
  }

  private addWay(way: Way<Item> & { radio: HTMLInputElement; currentTip: string }): void {
    const { chooser, radio, label: text, tip, nextTip } = way
    const label = make('label')
    label.append(radio, text)
    this.attached('waysNode').append(label)
    this.listen(radio, 'change', () => {
      this.showWay()
      way.onShow?.()
    })

    chooser.domNode.classList.add('way')
    this.own(chooser).placeAt(this)
    const follow = (type: string, listener: (items: Item[]) => void) => this.own(chooser.on(type, listener))
    const tell = (current: string) => {
      way.currentTip = current
      this.showTip()
    }
    follow('next', () => tell(`${tip} -> ${nextTip}`))
    follow('back', () => tell(tip))
    follow('ok', (items) => items.length && this.emit('ok', items))
    follow('cancel', () => this.emit('cancel'))
  }

  private showWay(): void {
    for (const { chooser, radio } of this.#ways.values()) chooser.domNode.hidden = !radio.checked
    this.showTip()
  }

  private showTip(): void {
    const type = this.getSelectedRadioType()
    this.attached('tipNode').textContent = type ? this.#ways.get(type)!.currentTip : ''
  }
}
