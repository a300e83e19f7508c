import BaseWidgetSetting, { type SettingOptions } from 'kesto/BaseWidgetSetting'
import Message from 'kesto/controls/Message'
import make from 'toolkit/make'
import type BaseEditor from '../BaseEditor'
import editorManager, { type Direction } from '../editorManager'
import FeatureSetEditorChooser from '../editors/FeatureSetEditorChooser'
import FeatureSetResultEditor from '../editors/FeatureSetResultEditor'
import RecordSetEditor from '../editors/RecordSetEditor'
import UnsupportEditor from '../editors/UnsupportEditor'
import type GPWidgetConfig from '../GPWidgetConfig'
import type { GPParamConfig } from '../GPWidgetConfig'
import isDrawnByService from '../isDrawnByService'
import type texts from './nls/strings.json'

editorManager.addEditors({ FeatureSetEditorChooser, FeatureSetResultEditor, RecordSetEditor })

/** Sets one parameter's label, tooltip, and visibility, and its default value or the other settings of its type. */
export default class ParamSetting extends BaseWidgetSetting<typeof texts> {
  static override baseClass = 'kesto-widget-setting-gp-param kesto-setting-rows'
  static override templateString = `
<div>
  <div class="field"><span>\${nls.label}:</span><div data-attach-point="label"></div></div>
  <div class="field"><span>\${nls.tooltip}:</span><div data-attach-point="tooltip"></div></div>
  <div data-attach-point="visible"></div>
  <div data-attach-point="editorNode"></div>
</div>`

  declare config: GPWidgetConfig
  param?: GPParamConfig
  direction: Direction = 'input'
  editor: BaseEditor | null = null
  #label = this.textBox('label', 'label')
  #tooltip = this.textBox('tooltip', 'tooltip')
  #visible = this.checkBox('visible')
  #editorNode = this.attached('editorNode')
  /** What the editor returned before the user changed anything. */
  #initialValues: Partial<GPParamConfig> = {}

  constructor(options: SettingOptions) {
    super(options)
    editorManager.setMap(this.map)
    editorManager.setNls(this.nls)
  }

  override setConfig(config: GPWidgetConfig): void {
    this.config = config
  }

  setParam(param: GPParamConfig, direction: Direction): void {
    const { nls, config } = this
    Object.assign(this, { param, direction })
    param.label ??= ''
    param.tooltip ??= param.label
    this.#label.value = param.label
    this.#tooltip.value = param.tooltip
    this.#visible.setValue(param.visible)

    this.editor?.destroy()
    const { dataType } = param
    const isFeatureSet = dataType === 'GPFeatureRecordSetLayer'
    const inputHeading = isFeatureSet ? nls.inputFeatureBy : nls.defaultValue
    const heading = direction === 'input' ? inputHeading : isFeatureSet ? '' : nls.displayType
    const headingNode = make('div', 'input-label', { textContent: heading, hidden: !heading })
    this.#editorNode.replaceChildren(headingNode)
    this.#editorNode.hidden =
      direction === 'output' && isDrawnByService(config) && (isFeatureSet || dataType === 'GPRasterDataLayer')
    this.editor = this.own(editorManager.createEditor(param, direction, 'setting', { config }))
    this.editor.placeAt(this.#editorNode).startup()
    this.#initialValues = structuredClone(this.#readEditor(this.editor))
  }

  /** Returns false if the default value is invalid. Then the user has been notified, and the field has the focus. */
  acceptValue(): boolean {
    const { param, editor } = this
    if (!param || !editor) return true
    if (this.#editsDefault && !this.#reportValidity(editor)) return false
    param.label = this.#label.value
    param.tooltip = this.#tooltip.value
    param.visible = this.#visible.getValue()
    // Update only what the user has changed, because editors may not show all that is stored. A table without
    // configured columns shows all, so don't add any.
    const isNew = (key: string) => param[key] === undefined && !(editor instanceof RecordSetEditor)
    const values = structuredClone(this.#readEditor(editor))
    for (const [key, value] of Object.entries(values))
      if (isNew(key) || JSON.stringify(value) !== JSON.stringify(this.#initialValues[key])) param[key] = value
    this.#initialValues = values
    return true
  }

  #readEditor(editor: BaseEditor): Partial<GPParamConfig> {
    if (editor instanceof FeatureSetEditorChooser || editor instanceof FeatureSetResultEditor)
      return editor.getValue()
    if (!(editor instanceof RecordSetEditor) && !this.#editsDefault) return {}
    const defaultValue = editor.getValue()
    return isStorable(defaultValue) ? { defaultValue } : {}
  }

  /** Whether the editor edits the default value. The other editors have nothing to store there. */
  get #editsDefault(): boolean {
    const isValueType = !this.param?.dataType.includes('GPFeatureRecordSetLayer')
    return this.direction === 'input' && isValueType && !(this.editor instanceof UnsupportEditor)
  }

  #reportValidity(editor: BaseEditor): boolean {
    try {
      editor.reportValidity()
      return true
    } catch (error) {
      // The focus returns here when the message is closed.
      editor.domNode.querySelector<HTMLElement>('[aria-invalid="true"]')?.focus()
      new Message({ text: (error as Error).message })
      return false
    }
  }
}

/** With a custom `editorName`, the value can be a layer or drawn features, which can't be stored. */
function isStorable(value: unknown): boolean {
  return !(value instanceof Object) || Array.isArray(value) || value.constructor === Object
}
