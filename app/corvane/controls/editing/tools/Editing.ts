import type FeatureLayer from '../../../layers/FeatureLayer'
import FeatureTemplate from '../../../layers/FeatureTemplate'
import { type CreateTool, getCreateTool } from '../drawTools'
import DropDownToolBase from './DropDownToolBase'
import Edit from './Edit'
import { drawingTools } from './EditingTools'
import type { ToolOptions } from './ToolBase'

/** Draws features for the selected template. A menu offers other ways of drawing them. */
export default class Editing extends DropDownToolBase {
  readonly declaredClass = 'corvane.controls.editing.tools.Editing'
  /** The default tool of the last template. */
  #defaultTool: CreateTool | null = null

  constructor(options: ToolOptions) {
    super({ ...options, _enabled: false })
    const { settings } = options
    const tools = getToolTypes(options).flatMap((type) => {
      const definition = drawingTools[type]
      const onClick = () => this.onItemClicked(definition!.id!)
      return definition ? [[type.toUpperCase(), new Edit({ ...definition, settings, onClick })]] : []
    })
    this.setTools(Object.fromEntries(tools))
  }

  /** Activates the template's default tool, or the one that the user selected for templates with the same default. */
  _activateTool(defaultTool: CreateTool, geometryType: string | null): void {
    this.enable(geometryType)
    const tools = Object.values(this._tools).filter((tool) => tool.isEnabled())
    this.showTools(tools)
    if (defaultTool !== this.#defaultTool || !this._activeMenuTool?.isEnabled())
      this._activeMenuTool = this._tools[defaultTool.toUpperCase()] ?? tools[0] ?? null
    this.#defaultTool = defaultTool
    this._activeMenuTool?.activate()
    this.#updateAutoComplete()
    this._updateUI()
  }

  override onItemClicked(id: string): void {
    super.onItemClicked(id)
    this.#updateAutoComplete()
  }

  /** Tells the editor whether to fit the new area between its neighbors. */
  #updateAutoComplete(): void {
    const { editor } = this.settings
    const { TOOL_AUTO_COMPLETE_POLYGON: autoComplete } = FeatureTemplate
    if (this._activeMenuTool === this._tools['AUTOCOMPLETE']) editor._drawingTool = autoComplete
    else if (editor._drawingTool === autoComplete) editor._drawingTool = null
  }

  override deactivate(): void {
    if (!this.isEnabledNow) return
    this.isEnabledNow = false
    super.deactivate()
    this.settings.templatePicker?.clearSelection()
  }
}

/** All ways of drawing that the layers or their templates need, without duplicates. */
function getToolTypes({ settings }: ToolOptions): CreateTool[] {
  const { layers, createOptions } = settings
  const has = (type: string) => layers.some(({ geometryType }) => geometryType === type)
  const templatesOf = ({ templates, types }: FeatureLayer) => [
    ...templates,
    ...types.flatMap((type) => type.templates),
  ]
  return [
    ...new Set<CreateTool>([
      ...(has('corvaneGeometryPoint') ? (['point'] as const) : []),
      ...(has('corvaneGeometryMultipoint') ? (['multipoint'] as const) : []),
      ...(has('corvaneGeometryPolyline') ? createOptions.polylineDrawTools : []),
      ...(has('corvaneGeometryPolygon') ? createOptions.polygonDrawTools : []),
      ...layers.flatMap((layer) =>
        templatesOf(layer).map(({ drawingTool }) => getCreateTool(drawingTool, layer, createOptions)),
      ),
    ]),
  ]
}
