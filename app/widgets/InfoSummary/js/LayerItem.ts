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
  #iconButton = this.attached('icon')
  #countNode = this.attached('count')
  #legend: HTMLElement | null = null

  constructor({ key, record, isClustered, nls }: Options) {
    super({ template })
    const { label, layer } = record
    showMarkup(this.attached('text'), sanitizeLabel(label || layer, layer))
    this.#iconButton.id = `recIcon_${key}`
    this.#iconButton.ariaLabel = this.attached('label').textContent
    this.#countNode.id = `recNum_${key}`
    this.showIcon(record)
    this.listen(this.#iconButton, 'click', () => this.emit('toggle'))
    if (isClustered) this.addLegend(key, record, nls.cluster)
  }

  private showIcon({ symbolData, panelImageData }: LayerRecord): void {
    const imageUrl = getImageUrl(symbolData)
    const icon = symbolFrom(symbolData?.icon)
    if (imageUrl) this.#iconButton.style.backgroundImage = `url("${CSS.escape(imageUrl)}")`
    else if (panelImageData) showMarkup(this.#iconButton, panelImageData)
    else if (icon) this.#iconButton.append(drawSymbol(icon, { width: 45, height: 45 }))
  }

  private addLegend(key: string, record: LayerRecord, text: string): void {
    const { symbolData = {} } = record
    this.domNode.insertAdjacentHTML('beforeend', legendTemplate)
    const legend = this.domNode.lastElementChild as HTMLElement
    legend.id = `legend_${key}`
    legend.querySelector('span')!.textContent = text
    this.#legend = legend
    const symbolNode = legend.querySelector('.clusterSymbol')!
    const icon = symbolFrom(symbolData.icon)
    const markup = getIconMarkup(record)
    if (markup) showMarkup(symbolNode, markup)
    else if (icon) symbolNode.append(drawSymbol(icon, { width: 28, height: 28 }))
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
    this.#iconButton.classList.toggle('active', isActive)
    this.#iconButton.ariaPressed = String(isActive)
  }

  /** Marks the count as outdated until the next one arrives. */
  showPending(): void {
    this.#countNode.ariaBusy = 'true'
  }

  showCount(count: number, isComplete?: boolean): void {
    showIncompleteNote(this.attached('part'), isComplete)
    this.#countNode.ariaBusy = 'false'
    this.#countNode.textContent = numberFormat({}).format(count)
  }
}
