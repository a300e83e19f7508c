import ToolBase from './ToolBase'

/** A tool that stays active until it has done its work or is clicked again. */
export default class ToggleToolBase extends ToolBase {
  override _updateUI(): void {
    super._updateUI()
    this.domNode.ariaPressed = String(this.isChecked)
  }
}
