import Font from 'corvane/symbols/Font'
import { drawSymbol } from 'corvane/symbols/preview'
import TextSymbol from 'corvane/symbols/TextSymbol'
import symbolUtils from '../../symbolUtils'
import ColorPicker from '../ColorPicker'
import Section, { showColor } from './Section'

const template = `
<div class="symbol-section text-symbol-section">
  <div class="symbol-settings">
    <label class="wide"><span>\${text}</span><input type="text" class="kesto-input text-input" data-attach-point="textInput"></label>
    <div><span>\${color}</span><div data-attach-point="textColor"></div></div>
    <label><span>\${size}</span><div data-attach-point="textSize"></div></label>
    <div class="wide text-styles" role="group" aria-label="\${style}">
      <label><input type="checkbox" data-attach-point="textBold"><b>\${bold}</b></label>
      <label><input type="checkbox" data-attach-point="textItalic"><i>\${italic}</i></label>
      <label><input type="checkbox" data-attach-point="textUnderline"><u>\${underline}</u></label>
    </div>
    <div class="symbol-preview wide" data-attach-point="textSymPreview"></div>
  </div>
</div>`

/** The settings for text symbols. Properties that can't be edited here, such as a halo, are kept. */
export default class TextSection extends Section<TextSymbol> {
  textInput = this.attached<HTMLInputElement>('textInput')
  textSize = this.makeNumberBox('textSize', 4, 200)
  textBold = this.attached<HTMLInputElement>('textBold')
  textItalic = this.attached<HTMLInputElement>('textItalic')
  textUnderline = this.attached<HTMLInputElement>('textUnderline')
  textSymPreview = this.attached('textSymPreview')
  textColor: ColorPicker

  constructor() {
    const texts = kestoNls.symbolChooser
    super({ template, texts })
    this.textColor = this.own(new ColorPicker({ label: texts['color'] }, this.attached('textColor')))
    const { textInput, textSize, textBold, textItalic, textUnderline } = this
    this.watch(textInput, textSize, textBold, textItalic, textUnderline, this.textColor)
    // A click selects the whole default text, so that typing replaces it. Further clicks select it again, and don't
    // place the cursor.
    const isDefaultText = () => textInput.value === texts['defaultText']
    this.listen(textInput, 'mouseup', (event) => isDefaultText() && event.preventDefault())
    this.listen(textInput, 'click', () => isDefaultText() && textInput.select())
  }

  show(symbol: TextSymbol): void {
    this.symbol = symbol
    const { text, color, font } = symbol
    this.fill(() => {
      this.textInput.value = text
      showColor(this.textColor, color)
      this.textSize.setValue(font.size)
      this.textBold.checked = /^(bold|bolder|[6-9]00)$/.test(font.weight)
      this.textItalic.checked = font.style === 'italic' || font.style === 'oblique'
      this.textUnderline.checked = font.decoration === 'underline'
    })
    this._getTextSymbolBySetting()
  }

  buildSymbol(): TextSymbol | null {
    return this._getTextSymbolBySetting()
  }

  _getTextSymbolBySetting(): TextSymbol | null {
    const symbol = symbolUtils.cloneSymbol(this.symbol)
    if (!symbol) return null
    const { checked: isBold } = this.textBold
    const { checked: isItalic } = this.textItalic
    symbol.setText(this.textInput.value).setColor(this.textColor.getColor())
    symbol.font
      .setSize(this.textSize.getValue()!)
      .setWeight(isBold ? 'bold' : 'normal')
      .setStyle(isItalic ? 'italic' : 'normal')
      .setDecoration(this.textUnderline.checked ? 'underline' : 'none')
    this.symbol = symbol
    this.textSymPreview.replaceChildren(drawSymbol(symbol, { width: 280, height: 44 }))
    return symbol
  }
}

/** Dark text with a light halo, which is readable on any map. */
export function makeDefaultText(): TextSymbol {
  const font = new Font(16, 'normal', 'normal', 'normal', 'sans-serif')
  const symbol = new TextSymbol(kestoNls.symbolChooser.defaultText, font, '#1f2933')
  return symbol.setHaloColor('#fff').setHaloSize(1.5)
}
