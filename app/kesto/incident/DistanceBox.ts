import Control from 'toolkit/Control'
import NumberBox from 'toolkit/NumberBox'
import { readNumber, writeNumber } from 'toolkit/numbers'
import showMarkup from 'toolkit/showMarkup'
import type { DistanceUnit } from './IncidentConfig'

interface Options {
  /** The ID of the slider's element. */
  id: string
  /** May contain HTML. */
  label: string
  unit: string
  /** The unit's name in English, because users write "km" in any language. */
  unitName?: DistanceUnit
  range: { minimum: number; maximum: number }
  value: number
}

const template = `
<div class="distance">
  <div class="caption" id="\${id}_label" data-attach-point="buffer_lbl"></div>
  <div class="slide">
    <input type="range" id="\${id}" aria-labelledby="\${id}_label" data-attach-point="slider">
    <div class="ends" aria-hidden="true"><span>\${range.minimum}</span><span>\${range.maximum}</span></div>
  </div>
  <div data-attach-point="sliderValue"></div>
</div>`

/**
 * Lets the user set a distance with a slider or by typing. Fires "move" while the slider moves, and "change" afterward.
 */
export default class DistanceBox extends Control<{ move: object; change: object }> {
  value: number
  private slider = this.attached<HTMLInputElement>('slider')
  private box: NumberBox
  /** Letters that the user typed after the number. They have been removed from the field. */
  private typedUnit = ''

  constructor(private options: Options) {
    super({ template, texts: options })
    const { id, label, unit, range, value } = options
    const { minimum, maximum } = range
    const limits = { min: minimum, max: maximum, autoCorrect: true }
    this.box = this.own(new NumberBox({ value, ...limits }, this.attached('sliderValue')))
    this.box.inputNode.setAttribute('aria-labelledby', `${id}_label`)
    showMarkup(this.attached('buffer_lbl'), `${label} (${unit})`)
    const { slider } = this
    const stepCount = Math.abs(Math.round(maximum - minimum))
    // Rounded down, because otherwise the last step could exceed the maximum.
    const step = Math.floor(((maximum - minimum) / stepCount) * 1e9) / 1e9
    Object.assign(slider, { min: minimum, max: maximum, step: stepCount ? step : 'any' })
    this.value = value
    this.show()
    this.listen(slider, 'input', () => {
      this.value = Math.round(slider.valueAsNumber * 10_000) / 10_000
      this.show()
      this.emit('move', {})
    })
    this.listen(slider, 'change', () => this.emit('change', {}))
    const { inputNode } = this.box
    this.listen(inputNode, 'input', () => this.checkInput())
    // Browsers don't fire "change" if the page has changed the text itself.
    for (const type of ['change', 'blur']) this.listen(inputNode, type, () => this.applyInput())
    this.listen(inputNode, 'keydown', ({ key }) => key === 'Enter' && this.applyInput())
  }

  setValue(value: number): void {
    const { minimum, maximum } = this.options.range
    this.value = Math.min(maximum, Math.max(minimum, value))
    this.show()
  }

  private show(): void {
    const { slider, box, value } = this
    slider.value = String(value)
    box.setValue(value)
    slider.ariaValueText = `${box.value} ${this.options.unit}`
  }

  /** Immediately removes what can't become a distance. A number that is too small may still become a larger one. */
  private checkInput(): void {
    const { box } = this
    const { maximum } = this.options.range
    const [letters = ''] = /[\p{L}\p{M}]+$/u.exec(box.value) ?? []
    // Typed letters arrive one by one.
    this.typedUnit = letters.length === 1 ? this.typedUnit + letters : letters
    if (letters) box.inputNode.value = box.value.slice(0, -letters.length)
    if (/[^\p{Nd}\s.,'’٫٬]/u.test(box.value)) this.show()
    else if (readNumber(box.value) > maximum) box.inputNode.value = writeNumber(maximum)
  }

  private applyInput(): void {
    const isConfiguredUnit = this.matchesUnit(this.typedUnit)
    this.typedUnit = ''
    // If the user typed another unit, restore the previous distance.
    if (!isConfiguredUnit) this.show()
    const typed = this.box.getValue()!
    if (typed === this.value) return
    this.setValue(typed)
    this.emit('change', {})
  }

  /** Whether letters abbreviate the configured unit: its name has to contain them in this order. "m" isn't miles. */
  private matchesUnit(letters: string): boolean {
    const { unit, unitName = unit } = this.options
    const pattern = new RegExp(`^${[...letters.replace(/^m$/i, 'met')].join('.*')}`, 'iu')
    return pattern.test(unit) || pattern.test(unitName)
  }
}
