import Control from 'toolkit/Control'
import { writeNumber } from 'toolkit/numbers'
import type FeatureLayer from '../../../layers/FeatureLayer'
import jsapi from '../../../nls/jsapi'
import type { DrawType } from '../../../toolbars/draw'
import type EditorSettings from '../EditorSettings'
import type LayerEdit from '../saving/LayerEdit'

/** The properties of a tool, as listed in `EditingTools` and `SelectionTools`. */
export interface ToolDefinition {
  /** The ID of the tool's element, which has to be unique on the page. */
  id?: string
  /** The key of the text on its label. */
  _label?: keyof typeof jsapi.widgets.editor.tools
  _enabledIcon?: string
  _disabledIcon?: string
  /** What the user draws while the tool is active. */
  _drawType?: DrawType
  _enabled?: boolean
}

export interface ToolOptions extends ToolDefinition {
  settings: EditorSettings
  onClick?: () => void
  onFinished?: () => void
  onApplyEdits?: (edits: LayerEdit[], callback?: (saved: LayerEdit[]) => void) => void
}

const template = `
<button type="button" class="tool" title="\${label}" aria-label="\${label}">
  <span data-attach-point="iconNode"></span><span class="label">\${label}</span>
</button>`

/** A button that acts on the editor's features, either immediately or after the user has drawn something. */
export default class ToolBase<Options extends ToolOptions = ToolOptions> extends Control {
  readonly id: string
  readonly label: string
  readonly _drawType: DrawType | undefined
  readonly settings: EditorSettings
  layer: FeatureLayer | null = null
  protected isEnabledNow: boolean
  protected isChecked = false

  constructor(
    protected options: Options,
    toolTemplate = template,
  ) {
    const label = options._label ? jsapi.widgets.editor.tools[options._label] : ''
    super({ template: toolTemplate, texts: { label } })
    this.id = this.domNode.id = options.id ?? ''
    this.label = label
    this._drawType = options._drawType
    this.settings = options.settings
    this.isEnabledNow = options._enabled ?? true
    this.listen(this.domNode, 'click', () => this.options.onClick?.())
    this._updateUI()
  }

  activate(layer: FeatureLayer | null = null): void {
    this.stopDrawing()
    if (!this.isEnabledNow) return
    this.setChecked(true)
    this.layer = layer
    if (this._drawType) this.settings.drawToolbar.activate(this._drawType)
  }

  deactivate(): void {
    this.stopDrawing()
    this.setChecked(false)
  }

  protected stopDrawing(): void {
    this.settings.drawToolbar.deactivate()
    this.settings.editor._stopReshaping()
  }

  setEnabled(isEnabled: boolean): void {
    this.isEnabledNow = isEnabled
    this._updateUI()
  }

  /** Called with the geometry type of the features that will be drawn. */
  enable(_geometryType: string | null): void {
    this._updateUI()
  }

  isEnabled(): boolean {
    return this.isEnabledNow
  }

  setChecked(isChecked: boolean): void {
    this.isChecked = isChecked
    this._updateUI()
  }

  /** Shows how many features the tool acts on, if there is more than one. */
  setCount(count: number): void {
    const { domNode, label } = this
    const text = count > 1 ? writeNumber(count) : ''
    domNode.dataset['count'] = text
    domNode.title = domNode.ariaLabel = text ? `${label} (${text})` : label
  }

  /** The CSS classes of its icon. */
  get icon(): string {
    const { _enabledIcon = '', _disabledIcon = _enabledIcon } = this.options
    return this.isEnabledNow ? _enabledIcon : _disabledIcon
  }

  _updateUI(): void {
    ;(this.domNode as HTMLButtonElement).disabled = !this.isEnabledNow
    this.attached('iconNode').className = this.icon
  }
}
