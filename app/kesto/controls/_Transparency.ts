import Control from 'toolkit/Control'
import { applyWidgetOptions, type WidgetOptions } from '../utils/widgetOptions'
import './css/transparency.css'

export interface TransparencyOptions extends WidgetOptions {
  /** The opacity, from 0 to 1. */
  alpha?: number
}

const template = `
<div>
  <input type="range" min="0" max="100" step="1" value="0" aria-label="\${transparency}" data-attach-point="opacitySlider">
  <div class="rule" aria-hidden="true"><i></i><i></i><i></i><i></i><i></i></div>
  <div class="labels" aria-hidden="true"><span>0%</span><span>50%</span><span>100%</span></div>
</div>`

/** A slider for the transparency in percent. Its value is read and set as an opacity. */
export default class Transparency extends Control<{ change: number }> {
  declaredClass = 'kesto.controls.Transparency'
  nls = kestoNls.transparency
  opacitySlider = this.attached<HTMLInputElement>('opacitySlider')
  #lastValue = 0

  constructor(options: TransparencyOptions = {}, node?: HTMLElement | string | null) {
    super({ template, texts: kestoNls.transparency, baseClass: 'kesto-transparency' }, node)
    applyWidgetOptions(this, options)
    this.setAlpha(options.alpha ?? 1)
    this.listen(this.opacitySlider, 'input', () => this._onAlphaChanged())
  }

  setAlpha(alpha: number): void {
    this.opacitySlider.value = String(Math.round(100 - 100 * alpha))
    this._onAlphaChanged()
  }

  getAlpha(): number {
    return Math.round(100 - Number(this.opacitySlider.value)) / 100
  }

  _onAlphaChanged(): void {
    const { value } = this.opacitySlider
    this.opacitySlider.ariaValueText = `${value}%`
    this.opacitySlider.title = `${value}%`
    this.domNode.style.setProperty('--transparency', `${value}%`)
    if (Number(value) === this.#lastValue) return
    this.#lastValue = Number(value)
    this.emit('change', this.getAlpha())
  }
}
