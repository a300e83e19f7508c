import Color from 'corvane/Color'
import { drawSymbol } from 'corvane/symbols/preview'
import showIncompleteNote from 'kesto/utils/showIncompleteNote'
import Control from 'toolkit/Control'
import { numberFormat } from 'toolkit/formats'
import { sanitizeLabel } from 'toolkit/html'
import showMarkup from 'toolkit/showMarkup'
import type { LayerRecord } from '../InfoSummaryConfig'
import type texts from '../nls/strings.json'
import { createDiscSymbol } from './clusterSymbols'
import { getIconMarkup, getImageUrl, symbolFrom } from './symbolRecords'

interface Options {
  /** Makes the IDs of this line's elements unique. */
  key: string
  record: LayerRecord
  isClustered: boolean
  nls: typeof texts
}

const template = `
<li>
  <div class="rec">
    <button type="button" class="recIcon active" aria-pressed="true" data-attach-point="icon"></button>
    <div class="recLabel"><p data-attach-point="label"><bdi data-attach-point="text"></bdi></p><small data-attach-point="part" hidden></small></div>
    <span class="recNum" data-attach-point="count"></span>
  </div>
</li>`

const legendTemplate = `
<div class="legendLayer legendOff">
  <div class="clusterSymbol2"><div class="clusterSymbol recImg"></div></div>
  <span></span>
</div>`

/** A layer in the panel: a button to turn it on or off, its name, and how many of its features the map shows. */
export default class LayerItem extends Control<{ toggle: [] }> {
  #icon = this.attached('icon')
  #count = this.attached('count')
  #legend: HTMLElement | null = null

  constructor({ key, record, isClustered, nls }: Options) {
    super({ template })
    const { label, layer } = record
    showMarkup(this.attached('text'), sanitizeLabel(label || layer, layer))
    this.#icon.id = `recIcon_${key}`
    this.#icon.ariaLabel = this.attached('label').textContent
    this.#count.id = `recNum_${key}`
    this.showIcon(record)
    this.listen(this.#icon, 'click', () => this.emit('toggle'))
    if (isClustered) this.addLegend(key, record, nls.cluster)
  }

  private showIcon({ symbolData, panelImageData }: LayerRecord): void {
    const image = getImageUrl(symbolData)
    const icon = symbolFrom(symbolData?.icon)
    if (image) this.#icon.style.backgroundImage = `url("${CSS.escape(image)}")`
    else if (panelImageData) showMarkup(this.#icon, panelImageData)
    else if (icon) this.#icon.append(drawSymbol(icon, { width: 45, height: 45 }))
  }

  private addLegend(key: string, record: LayerRecord, text: string): void {
    const { symbolData = {} } = record
    this.domNode.insertAdjacentHTML('beforeend', legendTemplate)
    const legend = this.domNode.lastElementChild as HTMLElement
    legend.id = `legend_${key}`
    legend.querySelector('span')!.textContent = text
    this.#legend = legend
    const symbol = legend.querySelector('.clusterSymbol')!
    const icon = symbolFrom(symbolData.icon)
    const drawing = getIconMarkup(record)
    if (drawing) showMarkup(symbol, drawing)
    else if (icon) symbol.append(drawSymbol(icon, { width: 28, height: 28 }))
    this.showClusterColor(createDiscSymbol(symbolData, 0, new Color('#ff0000')).color!)
    const label = this.attached('label')
    Object.assign(label, { role: 'button', tabIndex: 0, ariaExpanded: 'false' })
    label.setAttribute('aria-controls', legend.id)
    this.listen(label, 'click', () => this._toggleLegend())
    this.listen(label, 'keydown', (event) => {
      if (event.key !== 'Enter' && event.key !== ' ') return
      event.preventDefault()
      this._toggleLegend()
    })
  }

  showClusterColor(color: Color): void {
    this.#legend!.querySelector<HTMLElement>('.clusterSymbol')!.style.backgroundColor = color.toCss()
  }

  _toggleLegend(): void {
    const isOff = this.#legend!.classList.toggle('legendOff')
    this.#legend!.classList.toggle('legendOn', !isOff)
    this.attached('label').ariaExpanded = String(!isOff)
  }

  showActive(isActive: boolean): void {
    this.#icon.classList.toggle('active', isActive)
    this.#icon.ariaPressed = String(isActive)
  }

  /** Marks the count as outdated until the next one arrives. */
  showPending(): void {
    this.#count.ariaBusy = 'true'
  }

  showCount(count: number, isComplete?: boolean): void {
    showIncompleteNote(this.attached('part'), isComplete)
    this.#count.ariaBusy = 'false'
    this.#count.textContent = numberFormat({}).format(count)
  }
}
