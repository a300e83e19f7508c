import { fromJson } from 'corvane/symbols/jsonUtils'
import CheckBox from 'kesto/controls/CheckBox'
import SymbolChooser from 'kesto/controls/SymbolChooser'
import URLInput from 'kesto/controls/URLInput'
import { getSymbolTypeByGeometryType } from 'kesto/utils/fields'
import { getRandomString } from 'kesto/utils/texts'
import BaseEditor, { type EditorArguments } from '../BaseEditor'
import type { FeatureSetMode, GPParamConfig, RecordSetDescription } from '../GPWidgetConfig'
import type texts from '../setting/nls/strings.json'

const template = `
<div>
  <div class="feature-modes" role="radiogroup" aria-label="\${nls.inputFeatureBy}" data-attach-point="modesNode">
    <label><input type="radio" name="\${group}" value="draw"> \${nls.drawOnMap}</label>
    <label><input type="radio" name="\${group}" value="file"> \${nls.useShapefile}</label>
    <label><input type="radio" name="\${group}" value="layers"> \${nls.selectLayer}</label>
    <label><input type="radio" name="\${group}" value="url"> \${nls.url}</label>
  </div>
  <div class="url-options" data-attach-point="urlNode"></div>
  <div class="symbol" data-attach-point="symbolNode">
    <div class="input-label">\${nls.symbol}:</div>
  </div>
</div>`

/** Sets how users provide a feature set for the task, and how it looks on the map. */
export default class FeatureSetEditorChooser extends BaseEditor {
  override editorName = 'FeatureSetEditorChooser'
  declare nls: typeof texts
  #urlBox: URLInput
  #showContentBox: CheckBox
  #symbolNode = this.attached('symbolNode')
  #symbolChooser: SymbolChooser | null = null
  /** The URL that the box showed at first. */
  #initialUrl: string

  constructor(args: EditorArguments) {
    super(args, { template, baseClass: 'kesto-gp-editor-fsec', texts: { group: getRandomString() } })
    const { nls, param } = this
    const { featureSetMode, featureSetUrl = '', showUrlContent } = param
    const usesUrl = featureSetMode === 'url'
    const urlNode = this.attached('urlNode')
    this.#initialUrl = usesUrl ? featureSetUrl : ''
    const { urlPlaceholder: placeholder, url: label } = nls
    this.#urlBox = this.own(new URLInput({ placeholder, label, value: this.#initialUrl })).placeAt(urlNode)
    const checked = usesUrl && showUrlContent === true
    this.#showContentBox = this.own(
      new CheckBox({ text: nls.showLayerContent, checked, onChange: () => this.#update() }),
    ).placeAt(urlNode)
    const modes = this.attached('modesNode')
    for (const radio of modes.querySelectorAll('input')) radio.checked = radio.value === featureSetMode
    this.listen(modes, 'change', () => this.#update())
    this.#update()
  }

  get mode(): FeatureSetMode | undefined {
    return this.domNode.querySelector<HTMLInputElement>(':checked')?.value as FeatureSetMode | undefined
  }

  override getValue(): Partial<GPParamConfig> {
    const { mode } = this
    const { value } = this.#urlBox
    const symbol = this.#symbolNode.hidden ? null : this.#symbolChooser?.getSymbol()
    return {
      ...(mode && { featureSetMode: mode }),
      ...((value || value !== this.#initialUrl) && { featureSetUrl: value }),
      ...(symbol && { symbol: symbol.toJson() }),
      ...(mode === 'url' && { showUrlContent: this.#showContentBox.getValue() }),
    }
  }

  #update(): void {
    const { mode } = this
    this.attached('urlNode').hidden = mode !== 'url'
    const isVisible = mode === 'draw' || (mode === 'url' && this.#showContentBox.getValue())
    const { geometryType } = (this.param.defaultValue ?? {}) as RecordSetDescription
    this.#symbolNode.hidden = !isVisible || !geometryType
    if (this.#symbolNode.hidden || this.#symbolChooser) return
    const symbol = fromJson(this.param.symbol)
    const type = getSymbolTypeByGeometryType(geometryType!)
    this.#symbolChooser = this.own(new SymbolChooser(symbol ? { symbol } : { type }))
    this.#symbolChooser.placeAt(this.#symbolNode).startup()
  }
}
