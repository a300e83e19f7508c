import ToolBase, { type ToolOptions } from './ToolBase'

/** A tool in the menu of another one. */
export default class MenuItemBase<Options extends ToolOptions = ToolOptions> extends ToolBase<Options> {
  override _updateUI(): void {
    super._updateUI()
    this.domNode.role = 'menuitemradio'
    this.domNode.ariaChecked = String(this.isChecked)
    this.domNode.tabIndex = -1
  }
}
