import Color from 'corvane/Color'
import Control from 'toolkit/Control'
import make from 'toolkit/make'
import NumberBox from 'toolkit/NumberBox'
import { type HSV, type RGB, toHsv, toRgb } from './hsv'
import '../css/colorPanel.css'

export interface ColorPanelOptions {
  /** "#" and six hexadecimal digits. */
  value?: string
  showHex?: boolean
  showRgb?: boolean
  showHsv?: boolean
}

const template = `
<div class="kesto-color-panel">
  <div class="shades" data-attach-point="shadesNode">
    <div class="handle" role="slider" tabindex="0" aria-label="\${shades}" aria-valuemin="0" aria-valuemax="100" data-attach-point="handleNode"></div>
  </div>
  <div class="line">
    <div class="preview" data-attach-point="previewNode"></div>
    <input type="range" class="hue" min="0" max="359" aria-label="\${hue}" data-attach-point="hueNode">
  </div>
  <div class="fields" data-attach-point="fieldsNode"></div>
</div>`

type ColorText = keyof typeof kestoNls.colorPicker

/** A field of the panel: its short name, its title, its largest value, and how it reads and changes the color. */
interface Field {
  name: string
  title: ColorText
  max: number
  read: (panel: ColorPanel) => number
  change: (panel: ColorPanel, value: number) => void
}

/** A panel to mix a color: a box of shades, a slider for the hue, and fields to enter numbers. */
export default class ColorPanel extends Control<{ change: string }> {
  onChange = this.hook<[hex: string]>('change')
  #hsv: HSV = { h: 0, s: 0, v: 0 }
  #hex = ''
  #shades = this.attached('shadesNode')
  #handle = this.attached('handleNode')
  #hue = this.attached<HTMLInputElement>('hueNode')
  #preview = this.attached('previewNode')
  #hexField?: HTMLInputElement
  #fields: { box: NumberBox; read: Field['read'] }[] = []

  constructor(options: ColorPanelOptions = {}, node?: HTMLElement | string | null) {
    const texts = kestoNls.colorPicker
    super({ template, texts }, node)
    const { value = '#cccccc', showHex = true, showRgb = true, showHsv = true } = options
    if (showHex) this.addHexField(texts['hex'] ?? '')
    if (showRgb) this.addFields(rgbFields)
    if (showHsv) this.addFields(hsvFields)
    this.setColor(value, true)

    this.listen(this.#hue, 'input', () => this.change({ ...this.#hsv, h: Number(this.#hue.value) }))
    this.listen(this.#shades, 'pointerdown', (event) => this.startDrag(event))
    this.listen(this.#handle, 'keydown', (event) => this.handleKey(event))
  }

  get value(): string {
    return this.#hex
  }

  set value(hex: string) {
    this.setColor(hex)
  }

  /** With `isSilent`, no event is fired. */
  setColor(hex: string, isSilent = false): void {
    this.change(toHsv(new Color(hex).toRgb(), this.#hsv), isSilent)
  }

  get hsv(): HSV {
    return this.#hsv
  }

  get rgb(): RGB {
    return toRgb(this.#hsv)
  }

  change(hsv: HSV, isSilent = false): void {
    const before = this.#hex
    this.#hsv = hsv
    this.#hex = new Color(this.rgb).toHex()
    this.show()
    if (!isSilent && this.#hex !== before) this.onChange(this.#hex)
  }

  private show(): void {
    const { h, s, v } = this.#hsv
    this.domNode.style.setProperty('--hue', `hsl(${h} 100% 50%)`)
    this.#handle.style.left = `${s * 100}%`
    this.#handle.style.top = `${(1 - v) * 100}%`
    const text = `${Math.round(s * 100)} %, ${Math.round(v * 100)} %`
    this.#handle.setAttribute('aria-valuenow', String(Math.round(s * 100)))
    this.#handle.setAttribute('aria-valuetext', text)
    this.#hue.value = String(Math.round(h))
    this.#preview.style.backgroundColor = this.#hex
    // Don't change the field that the user is typing in.
    const isFocused = (input?: HTMLInputElement) => input === document.activeElement
    if (this.#hexField && !isFocused(this.#hexField)) this.#hexField.value = this.#hex
    for (const { box, read } of this.#fields)
      if (!isFocused(box.inputNode)) box.setValue(Math.round(read(this)))
  }

  private startDrag(event: PointerEvent): void {
    if (event.button !== 0) return
    event.preventDefault()
    this.#handle.focus({ preventScroll: true })
    const drag = new AbortController()
    const { signal } = drag
    const move = ({ clientX, clientY }: PointerEvent) => {
      const box = this.#shades.getBoundingClientRect()
      const clamp = (value: number) => Math.min(1, Math.max(0, value))
      const s = clamp((clientX - box.left) / box.width)
      this.change({ ...this.#hsv, s, v: 1 - clamp((clientY - box.top) / box.height) })
    }
    this.#shades.setPointerCapture(event.pointerId)
    this.listen(this.#shades, 'pointermove', move, { signal })
    this.listen(this.#shades, 'lostpointercapture', () => drag.abort(), { signal })
    move(event)
  }

  private handleKey(event: KeyboardEvent): void {
    const steps: Record<string, [number, number]> = {
      ArrowLeft: [-1, 0],
      ArrowRight: [1, 0],
      ArrowUp: [0, 1],
      ArrowDown: [0, -1],
    }
    const step = steps[event.key]
    if (!step) return
    event.preventDefault()
    const stepSize = event.shiftKey ? 0.1 : 0.01
    const { h, s, v } = this.#hsv
    const clamp = (value: number) => Math.min(1, Math.max(0, value))
    this.change({ h, s: clamp(s + step[0] * stepSize), v: clamp(v + step[1] * stepSize) })
  }

  private addHexField(label: string): void {
    const input = make('input', 'kesto-input', { ariaLabel: label })
    this.addLabel(label, 'hex').append(input)
    input.maxLength = 7
    input.spellcheck = false
    this.listen(input, 'input', () => {
      const [digits] = /[\da-f]{6}$|^[\da-f]{3}$/i.exec(input.value.replace(/^#/, '')) ?? []
      if (digits) this.setColor(`#${digits}`)
    })
    this.listen(input, 'blur', () => (input.value = this.#hex))
    this.#hexField = input
  }

  private addFields(fields: Field[]): void {
    for (const { name, title, max, read, change } of fields) {
      const label = kestoNls.colorPicker[title]
      const { needNumber: invalidMessage } = kestoNls.filterBuilder
      const box = this.own(new NumberBox({ min: 0, max, step: 1, autoCorrect: true, label, invalidMessage }))
      this.listen(box.inputNode, 'input', () => change(this, box.getValue()!))
      this.addLabel(name, 'number', label).append(box.domNode)
      this.#fields.push({ box, read })
    }
  }

  private addLabel(text: string, className: string, title = text): HTMLElement {
    const label = make('label', className, { title, textContent: text })
    this.attached('fieldsNode').append(label)
    return label
  }
}

const createRgbField = (name: string, title: ColorText, index: 0 | 1 | 2): Field => ({
  name,
  title,
  max: 255,
  read: ({ rgb }) => rgb[index],
  change: (panel, value) => {
    const rgb = panel.rgb
    rgb[index] = value
    panel.change(toHsv(rgb, panel.hsv))
  },
})
const rgbFields = [
  createRgbField('R', 'red', 0),
  createRgbField('G', 'green', 1),
  createRgbField('B', 'blue', 2),
]

const createHsvField = (name: string, title: ColorText, key: keyof HSV, max: number): Field => {
  const unit = key === 'h' ? 1 : 100
  return {
    name,
    title,
    max,
    read: ({ hsv }) => hsv[key] * unit,
    change: (panel, value) => panel.change({ ...panel.hsv, [key]: value / unit }),
  }
}
const hsvFields = [
  createHsvField('H', 'hue', 'h', 359),
  createHsvField('S', 'saturation', 's', 100),
  createHsvField('V', 'brightness', 'v', 100),
]
