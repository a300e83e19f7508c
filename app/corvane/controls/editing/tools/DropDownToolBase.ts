import Menu from 'toolkit/Menu'
import type FeatureLayer from '../../../layers/FeatureLayer'
import jsapi from '../../../nls/jsapi'
import type Edit from './Edit'
import ToolBase, { type ToolOptions } from './ToolBase'

const template = `
<div class="tool dropDown" role="group">
  <button type="button" data-attach-point="mainNode"><span data-attach-point="iconNode"></span></button>
  <button type="button" class="more" aria-haspopup="menu" aria-expanded="false" data-attach-point="moreNode">
    <span class="toolbarIcon moreIcon"></span>
  </button>
</div>`

/** A tool with several modes, which the user selects from a menu. */
export default abstract class DropDownToolBase extends ToolBase {
  /** The tools in the menu by their types in capitals, in the order in which they are shown. */
  _tools: Record<string, Edit> = {}
  _activeMenuTool: Edit | null = null
  #menu = this.own(new Menu(jsapi.widgets.editor.tools.NLS_moreLbl).placeAt(this))
  #mainButton = this.attached<HTMLButtonElement>('mainNode')
  #moreButton = this.attached<HTMLButtonElement>('moreNode')

  constructor(options: ToolOptions) {
    super({ ...options, onClick: undefined }, template)
    this.#moreButton.title = this.#moreButton.ariaLabel = jsapi.widgets.editor.tools.NLS_moreLbl
    this.listen(this.#mainButton, 'click', () => options.onClick?.())
    this.listen(this.#moreButton, 'click', () => this.#menu.toggle(this.#moreButton))
  }

  /** Called by the subclass once it has its tools. */
  protected setTools(tools: Record<string, Edit>): void {
    this._tools = tools
    this.showTools(Object.values(tools))
    this._activeMenuTool = Object.values(tools)[0] ?? null
    for (const tool of Object.values(tools)) this.own(tool)
    this._updateUI()
  }

  protected showTools(tools: Edit[]): void {
    this.#menu.domNode.replaceChildren(...tools.map(({ domNode }) => domNode))
  }

  override activate(layer: FeatureLayer | null = null): void {
    super.activate(layer)
    this._activeMenuTool?.activate()
  }

  override deactivate(): void {
    super.deactivate()
    this._activeMenuTool?.deactivate()
  }

  override enable(geometryType: string | null): void {
    for (const tool of Object.values(this._tools)) tool.enable(geometryType)
    this.setEnabled(true)
  }

  onItemClicked(id: string): void {
    this._activeMenuTool?.deactivate()
    this._activeMenuTool = Object.values(this._tools).find((tool) => tool.id === id) ?? this._activeMenuTool
    if (!this.isChecked) {
      this.#mainButton.click()
      return
    }
    this._updateUI()
    this._activeMenuTool?.activate()
  }

  override _updateUI(): void {
    // The base constructor calls this before the buttons are available.
    if (!(#mainButton in this)) return
    const { _activeMenuTool: tool } = this
    this.#mainButton.disabled = this.#moreButton.disabled = !this.isEnabledNow
    this.#mainButton.ariaPressed = String(this.isChecked)
    this.#mainButton.title = this.#mainButton.ariaLabel = this.domNode.ariaLabel = tool?.label ?? ''
    this.attached('iconNode').className = tool?.icon ?? ''
  }
}
