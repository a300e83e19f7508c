/*
 * Shows the current color as the background of a button, and opens a dialog with a color panel on
 * a click. Changes in the panel go through `setColor`, the same way as those from the program,
 * which repaints the button and calls `onChange` if the hex value is new. The panel isn't updated
 * in the other direction.
 */
import Color, { type ColorValue } from 'corvane/Color'
import Control from 'toolkit/Control'
import { applyWidgetOptions, type WidgetOptions } from '../utils/widgetOptions'
import ColorPanel from './color/ColorPanel'
import TooltipDialog from './TooltipDialog'
import './css/colorPicker.css'

export interface ColorPickerOptions extends WidgetOptions {
  color?: ColorValue | null
  showHex?: boolean
  showRgb?: boolean
  showHsv?: boolean
  /** What the color is for, for screen readers. */
  label?: string
}

/** A button that shows a color and opens a panel to change it. */
export default class ColorPicker extends Control<{ change: Color }> {
  declaredClass = 'kesto.controls.ColorPicker'
  /** Passes the new color without transparency. */
  onChange = this.hook<[color: Color]>('change')
  color: Color
  showHex: boolean
  showRgb: boolean
  showHsv: boolean
  /** Calling `setColor` of the color picker doesn't update this panel; call the panel's own `setColor`, too. */
  picker: ColorPanel
  tooltipDialog: TooltipDialog

  constructor(options: ColorPickerOptions = {}, node?: HTMLElement | string | null) {
    super({ template: '<button type="button"></button>', baseClass: 'kesto-color-picker' }, node)
    applyWidgetOptions(this, options)
    const { color, showHex = true, showRgb = true, showHsv = true } = options
    // A `Color` object is kept as it is, not copied; other values are converted, and without one
    // the button is light gray.
    this.color = color instanceof Color ? color : new Color(color ?? '#ccc')
    this.showHex = showHex
    this.showRgb = showRgb
    this.showHsv = showHsv
    const label = options.label ?? kestoNls.colorPicker.color
    this.domNode.ariaLabel = label
    this.domNode.ariaHasPopup = 'dialog'
    this.paint()

    // The panel works with hex strings, so it starts without any transparency of the color.
    this.picker = this.own(new ColorPanel({ showHex, showRgb, showHsv, value: this.color.toHex() }))
    this.picker.on('change', (hex) => this.setColor(new Color(hex)))
    this.tooltipDialog = this.own(new TooltipDialog({ content: this.picker, label }))
    this.listen(this.domNode, 'click', (event) => {
      // Listeners on the elements around the button don't get this click.
      event.stopPropagation()
      event.preventDefault()
      this.tooltipDialog.toggle(this.domNode)
    })
  }

  get _isTooltipDialogOpened(): boolean {
    return this.tooltipDialog.isOpen
  }

  setColor(color: Color): void {
    // Anything but a `Color` object, such as a hex string, is ignored without an error.
    if (!(color instanceof Color)) return
    const before = this.color.toHex()
    this.color = color
    this.paint()
    const hex = color.toHex()
    // A color that differs only in transparency is stored, but not reported. Setting the same
    // color again from a listener ends here, so it causes no loop.
    if (hex !== before) this.onChange(new Color(hex))
  }

  getColor(): Color {
    // Returns the stored object with its transparency, unlike the color that `onChange` gets.
    return this.color
  }

  isPartOfPopup(element: Element): boolean {
    // Tells whether an element, such as the target of a click, is inside the open panel's dialog,
    // which is separate from the button.
    return this.tooltipDialog.domNode.contains(element)
  }

  hideTooltipDialog(): void {
    this.tooltipDialog.close()
  }

  private paint(): void {
    this.domNode.style.backgroundColor = this.color.toHex()
  }
}
