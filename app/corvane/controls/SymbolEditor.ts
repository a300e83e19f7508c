/*
 * Binds a number box, a color input and three toggle buttons to the text symbol of one graphic.
 * createForm copies the symbol's font and color into the controls, and each edit goes back through
 * #change, which alters the symbol in place, sets it on the graphic again and then reports the
 * graphic. The listeners are added once and read #graphic when an event arrives, so they follow
 * whichever graphic createForm was given last.
 */
import Control from 'toolkit/Control'
import { handles, listen } from 'toolkit/Handle'
import NumberBox from 'toolkit/NumberBox'
import Color from '../Color'
import type Graphic from '../graphic'
import jsapi from '../nls/jsapi'
import TextSymbol from '../symbols/TextSymbol'
import '../css/SymbolEditor.css'

interface SymbolEditorEvents {
  'symbol-change': { graphic: Graphic }
}

const template = `
<div class="corvaneSymbolEditor" role="group" aria-label="\${text}" hidden>
  <div data-attach-point="size"></div>
  <input data-attach-point="color" type="color" title="\${color}" aria-label="\${color}">
  <button data-attach-point="bold" type="button" title="\${bold}"><b>B</b></button>
  <button data-attach-point="italic" type="button" title="\${italic}"><i>I</i></button>
  <button data-attach-point="underline" type="button" title="\${underline}"><u>U</u></button>
</div>`

const sizeOptions = {
  min: 4,
  max: 200,
  step: 1,
  places: 0,
  autoCorrect: true,
  invalidMessage: jsapi.widgets.attributeInspector.NLS_validationFlt,
}

/** Edits the size, color, and style of a text on the map. */
export default class SymbolEditor extends Control<SymbolEditorEvents> {
  readonly declaredClass = 'corvane.controls.SymbolEditor'
  onSymbolChange = this.hook<[graphic: Graphic]>('symbol-change', 'graphic')

  /**
   * Field initializers run right after super(), so the template's nodes must already be there for
   * attached() to find.
   */
  private size = this.own(
    new NumberBox({ ...sizeOptions, label: jsapi.toolbars.edit.size }, this.attached('size')),
  )
  private color = this.attached<HTMLInputElement>('color')
  #graphic: Graphic

  constructor({ graphic }: { graphic: Graphic }, node?: HTMLElement | string | null) {
    super({ template, texts: jsapi.toolbars.edit }, node)
    this.#graphic = graphic
    this.size.domNode.title = jsapi.toolbars.edit.size
    this.own(
      handles(
        listen(this.size.inputNode, 'input', () =>
          this.#change(({ font }) => font.setSize(this.size.getValue()!)),
        ),
        listen(this.color, 'input', () => {
          this.#change((symbol) => {
            // Keep the transparency.
            const alpha = symbol.color?.a ?? 1
            // A color input's value is a plain #rrggbb without alpha, so the old alpha must be
            // read before setColor replaces the color: 0.5 stays 0.5, and a symbol that had no
            // color gets 1.
            symbol.setColor(new Color(this.color.value))
            if (symbol.color) symbol.color.a = alpha
          })
        }),
      ),
    )
    this.#addToggle('bold', 'weight', 'bold', 'normal')
    this.#addToggle('italic', 'style', 'italic', 'normal')
    this.#addToggle('underline', 'decoration', 'underline', 'none')
    this.createForm(graphic)
  }

  /** Shows the symbol of a text graphic, and edits that one from now on. */
  createForm(graphic: Graphic): void {
    this.#graphic = graphic
    const { symbol } = graphic
    // With another kind of symbol the controls keep their earlier values, and the same test in
    // #change makes edits do nothing.
    if (!(symbol instanceof TextSymbol)) return
    const { font, color } = symbol
    this.size.setValue(font.size)
    this.color.value = color?.toHex() ?? '#000000'
    this.#setPressed('bold', font.weight === 'bold')
    this.#setPressed('italic', font.style === 'italic')
    this.#setPressed('underline', font.decoration === 'underline')
  }

  show(): void {
    this.domNode.hidden = false
  }

  hide(): void {
    this.domNode.hidden = true
  }

  #addToggle(name: string, property: 'weight' | 'style' | 'decoration', on: string, off: string): void {
    this.own(
      listen(this.attached(name), 'click', () => {
        this.#change(({ font }) => {
          // Any value other than the on one counts as off: a weight of 'bolder' becomes 'bold' on
          // the first click and 'normal' on the second.
          const isOn = font[property] !== on
          font[property] = isOn ? on : off
          this.#setPressed(name, isOn)
        })
      }),
    )
  }

  #setPressed(name: string, isOn: boolean): void {
    this.attached(name).ariaPressed = String(isOn)
  }

  #change(change: (symbol: TextSymbol) => void): void {
    const { symbol } = this.#graphic
    if (!(symbol instanceof TextSymbol)) return
    change(symbol)
    this.#graphic.setSymbol(symbol)
    this.onSymbolChange(this.#graphic)
  }
}
