import type Handle from 'toolkit/Handle'
import { handles, listen } from 'toolkit/Handle'
import make from 'toolkit/make'
import type Graphic from '../graphic'
import type CorvaneMap from '../map'
import type TextSymbol from '../symbols/TextSymbol'
import type Edit from './edit'
import '../css/editTools.css'

/** Lets the user edit a text in place on the map after a double click. If the text is empty, the graphic is removed. */
export default class TextEditor {
  readonly declaredClass = 'corvane.toolbars.TextEditor'
  _editBox: HTMLInputElement | null = null
  #doubleClickHandle: Handle
  #editingHandle: Handle | null = null

  constructor(
    private _graphic: Graphic,
    private _map: CorvaneMap,
    private _toolbar: Edit,
  ) {
    this.#doubleClickHandle = _map.on('dbl-click', (event) => {
      if (!_toolbar._isOn(event)) return
      // Prevents the map from zooming in.
      event.preventDefault()
      this.#doubleClickHandle.remove()
      this._addTextBox(_graphic)
    })
  }

  onEditStart(_graphic: Graphic, _box: HTMLInputElement): void {}
  onEditEnd(_graphic: Graphic): void {}

  /** Applies the typed text. */
  destroy(): void {
    this.#end()
  }

  /** Opens a text box with the graphic's text, or with another one. */
  _addTextBox(graphic: Graphic, text?: string): void {
    if (this._editBox) return
    const { _map: map } = this
    const symbol = graphic.symbol as TextSymbol
    const isEmpty = !symbol.text
    if (isEmpty) {
      // The size of the text box depends on the drawn text, so draw a sample if there is none.
      symbol.setText('Tempt text')
      graphic.setSymbol(symbol)
    }
    const box = make('input', 'corvaneTextEditorInput', {
      type: 'text',
      value: isEmpty ? '' : (text ?? symbol.text),
    })
    Object.assign(box.style, getBoxStyles(graphic, symbol, map))
    map.container.append(box)
    this._editBox = box
    box.focus()
    let start = { left: 0, top: 0 }
    this.#editingHandle = handles(
      // Input methods for other scripts use the same keys to select characters.
      listen(box, 'keydown', ({ key, isComposing }) => {
        if (!isComposing && (key === 'Enter' || key === 'Tab')) this.#end()
      }),
      listen(box, 'blur', () => this.#end()),
      // Pressing on the map may start a pan, so it must not take the focus. A click closes the box.
      listen(map.engineMap.getTargetElement()!, 'mousedown', (event) => event.preventDefault()),
      map.on('click', () => this.#end()),
      map.on('zoom-start', () => this.#end()),
      map.on('pan-start', () => (start = { left: box.offsetLeft, top: box.offsetTop })),
      map.on('pan', ({ delta }) => {
        Object.assign(box.style, { left: `${start.left + delta.x}px`, top: `${start.top + delta.y}px` })
      }),
    )
    graphic.setSymbol(symbol.setText(''))
    graphic.hide()
    this.onEditStart(graphic, box)
    this._toolbar.onTextEditStart(graphic, box)
  }

  #end(): void {
    const { _editBox: box, _graphic: graphic } = this
    this._editBox = null
    // Removing the box also causes "blur", so stop listening first.
    this.#editingHandle?.remove()
    this.#editingHandle = null
    this.#doubleClickHandle.remove()
    if (box) {
      if (box.value) {
        graphic.show()
        graphic.setSymbol((graphic.symbol as TextSymbol).setText(box.value))
      } else graphic.getLayer()?.remove(graphic)
      box.remove()
    }
    this.onEditEnd(graphic)
    this._toolbar.onTextEditEnd(graphic)
  }
}

/** Styles that put the box over the text, with its font and width, but within the map, to prevent scrolling. */
function getBoxStyles(graphic: Graphic, { font }: TextSymbol, map: CorvaneMap): Partial<CSSStyleDeclaration> {
  const { family, size, style, variant, weight } = font
  const fontStyles = {
    fontFamily: family,
    fontSize: `${size}px`,
    fontStyle: style,
    fontVariant: variant,
    fontWeight: weight,
  }
  const [start, end] = graphic.getShape()?.getTransformedBoundingBox() ?? []
  if (!start || !end) return fontStyles
  const width = Math.min(map.width, Math.hypot(end.x - start.x, end.y - start.y))
  const left = Math.max(0, Math.min(start.x, map.width - width))
  const top = Math.max(0, Math.min(start.y, map.height - 1.2 * size))
  const lengths = { left, top, minWidth: width, maxWidth: map.width - left }
  return {
    ...fontStyles,
    ...Object.fromEntries(Object.entries(lengths).map(([name, value]) => [name, `${value}px`])),
  }
}
