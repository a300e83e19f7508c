import MenuItemBase from './MenuItemBase'
import type { ToolOptions } from './ToolBase'

export interface MenuToolOptions extends ToolOptions {
  /** The features that it draws; without it, it is there for all. */
  _geomType?: string
  /** What a selecting tool does with the selection that there was. */
  _selectMethod?: number
}

/** One way of drawing or of selecting. */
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
