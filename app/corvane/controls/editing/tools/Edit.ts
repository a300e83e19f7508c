import MenuItemBase from './MenuItemBase'
import type { ToolOptions } from './ToolBase'

export interface MenuToolOptions extends ToolOptions {
  /** The geometry type of the features that the tool draws. Selection tools have none. */
  _geomType?: string
  /** How a selection tool changes the current selection. */
  _selectMethod?: number
}

/** A menu item for one way of drawing or selecting. */
export default class Edit extends MenuItemBase<MenuToolOptions> {
  readonly declaredClass = 'corvane.controls.editing.tools.Edit'

  get _geomType(): string | undefined {
    return this.options._geomType
  }

  get _selectMethod(): number | undefined {
    return this.options._selectMethod
  }

  override enable(geometryType: string | null): void {
    this.setEnabled(geometryType === this._geomType)
  }
}
