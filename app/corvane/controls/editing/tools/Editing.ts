import type FeatureLayer from '../../../layers/FeatureLayer'
import FeatureTemplate from '../../../layers/FeatureTemplate'
import { type CreateTool, createToolFor } from '../drawTools'
import DropDownToolBase from './DropDownToolBase'
import Edit from './Edit'
import { createTools } from './EditingTools'
import type { ToolOptions } from './ToolBase'

/** Draws features of the template that is chosen, with a choice of ways. */
export default class Editing extends DropDownToolBase {
  readonly declaredClass = 'corvane.controls.editing.tools.Editing'
  /** The way in which features of the last template are drawn by themselves. */
  #own: CreateTool | null = null

  constructor(options: ToolOptions) {
    super({ ...options, _enabled: false })
    const { settings } = options
    const tools = typesFor(options).flatMap((type) => {
      const definition = createTools[type]
      const onClick = () => this.onItemClicked(definition!.id!)
      return definition ? [[type.toUpperCase(), new Edit({ ...definition, settings, onClick })]] : []
    })
    this.offer(Object.fromEntries(tools))
  }

  /** Follows the template: its own tool, or the one that was chosen instead for those with the same. */
  _activateTool(own: CreateTool, geometryType: string | null): void {
    this.enable(geometryType)
    const tools = Object.values(this._tools).filter((tool) => tool.isEnabled())
    this.showTools(tools)
    if (own !== this.#own || !this._activeMenuTool?.isEnabled())
      this._activeMenuTool = this._tools[own.toUpperCase()] ?? tools[0] ?? null
    this.#own = own
    this._activeMenuTool?.activate()
    this.#follow()
    this._updateUI()
  }

  override onItemClicked(id: string): void {
    super.onItemClicked(id)
    this.#follow()
  }

  /** What is shown as chosen is what becomes of the drawing. */
  #follow(): void {
    const { editor } = this.settings
    const { TOOL_AUTO_COMPLETE_POLYGON: between } = FeatureTemplate
    if (this._activeMenuTool === this._tools['AUTOCOMPLETE']) editor._drawingTool = between
    else if (editor._drawingTool === between) editor._drawingTool = null
  }

  override deactivate(): void {
    if (!this.isEnabledNow) return
    this.isEnabledNow = false
    super.deactivate()
    this.settings.templatePicker?.clearSelection()
  }
}

/** Each way of drawing that the layers or their templates need, once. */
function typesFor({ settings }: ToolOptions): CreateTool[] {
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
        templatesOf(layer).map(({ drawingTool }) => createToolFor(drawingTool, layer, createOptions)),
      ),
    ]),
  ]
}
