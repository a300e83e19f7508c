import type { ChartKind } from 'kesto/controls/Chart'
import LoadingShelter from 'kesto/controls/LoadingShelter'
import Control from 'toolkit/Control'
import make from 'toolkit/make'
import type { ChartRecord } from '../ChartConfig'
import type texts from '../nls/strings.json'
import ColorGrid from './ColorGrid'
import palettes, { findPalette, type PaletteName, paletteNames } from './palettes'
import '../css/parameters.css'

export type ParametersTexts = Pick<
  typeof texts,
  'horizontalAxis' | 'verticalAxis' | 'dataLabels' | 'color' | 'colorful' | 'monochromatic'
>

export interface ParametersOptions {
  type: ChartKind
  config?: ChartRecord | null
  /** Whether "change" events are fired, for a chart that is updated at once. */
  isInWidget?: boolean
  singleColor?: boolean
  nls: ParametersTexts
  imagesUrl?: string
}

const checkBoxTemplate = (name: string) => `
  <label data-attach-point="${name}Line"><input type="checkbox" data-attach-point="${name}"> \${${name}}</label>`

const template = `
<div class="kesto-widget-chart-parameters">
  ${['horizontalAxis', 'verticalAxis', 'dataLabels'].map(checkBoxTemplate).join('')}
  <div class="caption">\${color}</div>
  <div class="single-color" data-attach-point="singleNode">
    <span class="swatch" data-attach-point="swatch"></span>
  </div>
  <div class="multi-colors" data-attach-point="multiNode">
    <div class="colorful" role="group" aria-label="\${colorful}" data-attach-point="c"></div>
    <div class="monochromatic" role="group" aria-label="\${monochromatic}" data-attach-point="g"></div>
  </div>
</div>`

/** The axes, labels, and colors of one chart type. */
export default class Parameters extends Control<{ change: ChartRecord }> {
  onChange = this.hook<[record: ChartRecord]>('change')
  type: ChartKind
  isInWidget: boolean
  singleColor: boolean
  defaultSingleColor = '#5d9cd3'
  multiColorValue: PaletteName = 'c1'

  private horizontalAxis = this.attached<HTMLInputElement>('horizontalAxis')
  private verticalAxis = this.attached<HTMLInputElement>('verticalAxis')
  private dataLabels = this.attached<HTMLInputElement>('dataLabels')
  private color = this.defaultSingleColor
  private shelter = this.own(new LoadingShelter({ hidden: true }))

  constructor({ type, config, isInWidget = false, singleColor = false, nls }: ParametersOptions) {
    super({ template, texts: nls })
    this.type = type
    this.isInWidget = isInWidget
    const isPie = type === 'pie'
    this.singleColor = singleColor && !isPie
    this.attached('horizontalAxisLine').hidden = this.attached('verticalAxisLine').hidden = isPie
    this.attached('dataLabelsLine').hidden = !isPie
    for (const input of [this.horizontalAxis, this.verticalAxis, this.dataLabels])
      this.listen(input, 'change', () => this.reportChange())

    const grid = this.own(new ColorGrid(nls.color)).placeAt(this.attached('singleNode'))
    grid.on('change', (color) => {
      const isNew = color !== this.color
      this.showSingleColor(color)
      if (isNew) this.reportChange()
    })
    for (const name of paletteNames) this.attached(name[0]!).append(this.makeSwatch(name))
    this.shelter.placeAt(this.domNode)
    this.reset()
    if (config) this.setConfig(config)
  }

  setConfig({ horizontalAxis, verticalAxis, label, colors = [] }: ChartRecord): void {
    this.reset()
    this.horizontalAxis.checked = horizontalAxis !== false
    this.verticalAxis.checked = verticalAxis !== false
    this.dataLabels.checked = label !== false
    if (colors.length === 1 && this.type !== 'pie') this.showSingleColor(colors[0])
    else this.showMultiColor(colors)
  }

  getConfig(): ChartRecord {
    const colors = this.singleColor ? [this.color] : [...palettes[this.multiColorValue]]
    if (this.type === 'pie') return { colors, label: this.dataLabels.checked }
    return {
      colors,
      horizontalAxis: this.horizontalAxis.checked,
      verticalAxis: this.verticalAxis.checked,
    }
  }

  /** Resets everything except the colors. */
  reset(): void {
    for (const input of [this.horizontalAxis, this.verticalAxis, this.dataLabels]) input.checked = true
    this.showColors()
  }

  showSingleColor(color = this.color): void {
    this.singleColor = this.type !== 'pie'
    this.color = color
    this.showColors()
  }

  /** Selects the palette with these colors. If there is none, the selection doesn't change. */
  showMultiColor(colors: string[] = []): void {
    this.singleColor = false
    this.multiColorValue = findPalette(colors) ?? this.multiColorValue
    this.showColors()
  }

  showShelter(): void {
    this.shelter.show()
  }

  hideShelter(): void {
    this.shelter.hide()
  }

  private showColors(): void {
    this.attached('singleNode').hidden = !this.singleColor
    this.attached('multiNode').hidden = this.singleColor
    this.attached('swatch').style.backgroundColor = this.color
    for (const swatch of this.attached('multiNode').querySelectorAll('button')) {
      const isSelected = swatch.classList.contains(this.multiColorValue)
      swatch.classList.toggle('selected', isSelected)
      swatch.ariaPressed = String(isSelected)
    }
  }

  private makeSwatch(name: PaletteName): HTMLButtonElement {
    const colors = palettes[name]
    const swatch = make('button', `multi-color ${name}`, { type: 'button', ariaLabel: name.slice(1) })
    const stops = colors.map((color, index) => {
      const percentAt = (position: number) => `${(position * 100) / colors.length}%`
      return colors.length > 2 ? `${color} ${percentAt(index)} ${percentAt(index + 1)}` : color
    })
    swatch.style.backgroundImage = `linear-gradient(to right, ${stops})`
    this.listen(swatch, 'click', () => {
      if (name === this.multiColorValue) return
      this.multiColorValue = name
      this.showColors()
      this.reportChange()
    })
    return swatch
  }

  private reportChange(): void {
    if (this.isInWidget) this.onChange(this.getConfig())
  }
}
