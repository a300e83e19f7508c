import Control from 'toolkit/Control'
import { sanitizeHTML } from 'toolkit/html'

interface Options {
  /** Of the slider's element. */
  id: string
  /** May be markup. */
  label: string
  unit: string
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
  <input type="text" inputmode="decimal" autocomplete="off" class="kesto-input" aria-labelledby="\${id}_label" data-attach-point="sliderValue">
</div>`

/** A distance to slide to or to type. Told of while it moves, and once it rests. */
export default class DistanceBox extends Control<{ move: object; change: object }> {
  value: number
  private slider = this.attached<HTMLInputElement>('slider')
  private box = this.attached<HTMLInputElement>('sliderValue')

  constructor(private options: Options) {
    super({ template, texts: options })
    const { label, unit, range, value } = options
    const { minimum, maximum } = range
    this.attached('buffer_lbl').innerHTML = sanitizeHTML(`${label} (${unit})`)
    const { slider, box } = this
    const stops = Math.abs(Math.round(maximum - minimum))
    Object.assign(slider, { min: minimum, max: maximum, step: stops ? (maximum - minimum) / stops : 'any' })
    this.value = value
    this.show()
    this.listen(slider, 'input', () => {
      this.value = slider.valueAsNumber
      this.show()
      this.emit('move', {})
    })
    this.listen(slider, 'change', () => this.emit('change', {}))
    this.listen(box, 'input', () => this.check())
    this.listen(box, 'blur', () => this.take())
    this.listen(box, 'keydown', ({ key }) => key === 'Enter' && this.take())
  }

  setValue(value: number): void {
    const { minimum, maximum } = this.options.range
    this.value = Math.min(maximum, Math.max(minimum, value))
    this.show()
  }

  private show(): void {
    const { slider, box, value } = this
    slider.value = String(value)
    slider.ariaValueText = `${value} ${this.options.unit}`
    box.value = String(value)
  }

  /** What can't become a distance goes at once; one that is too small may be on its way to a larger one. */
  private check(): void {
    const { box } = this
    const { maximum } = this.options.range
    if (!/^\d*[.,]?\d*$/.test(box.value)) this.show()
    else if (this.typed > maximum) box.value = String(maximum)
  }

  private take(): void {
    const { value, typed } = this
    if (Number.isFinite(typed)) this.setValue(typed)
    else this.show()
    if (this.value !== value) this.emit('change', {})
  }

  private get typed(): number {
    return Number.parseFloat(this.box.value.replace(',', '.'))
  }
}
