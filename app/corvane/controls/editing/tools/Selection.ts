import type Handle from 'toolkit/Handle'
import type Geometry from '../../../geometry/Geometry'
import type FeatureLayer from '../../../layers/FeatureLayer'
import SimpleFillSymbol from '../../../symbols/SimpleFillSymbol'
import SimpleLineSymbol from '../../../symbols/SimpleLineSymbol'
import SimpleMarkerSymbol from '../../../symbols/SimpleMarkerSymbol'
import isTextLayer from '../flows/isTextLayer'
import DropDownToolBase from './DropDownToolBase'
import Edit from './Edit'
import SelectionTools from './SelectionTools'
import type { ToolOptions } from './ToolBase'

const types = ['select', 'selectadd', 'selectremove'] as const

/** Selects the features in a rectangle. */
export default class Selection extends DropDownToolBase {
  readonly declaredClass = 'corvane.controls.editing.tools.Selection'
  #drawEndListener: Handle | null = null

  constructor(options: ToolOptions) {
    super(options)
    const { settings } = options
    // Leave texts as they are, so that they stay readable when they are selected.
    for (const layer of settings.layers) if (!isTextLayer(layer)) ensureSelectionSymbol(layer)
    const tools = types.map((type) => {
      const definition = SelectionTools[type]
      const onClick = () => this.onItemClicked(definition.id)
      return [type.toUpperCase(), new Edit({ ...definition, settings, onClick })]
    })
    this.setTools(Object.fromEntries(tools))
  }

  override activate(layer?: FeatureLayer | null): void {
    super.activate(layer)
    this.#drawEndListener?.remove()
    this.#drawEndListener = this.settings.drawToolbar.on('draw-end', ({ geometry }) => this.#select(geometry))
  }

  override deactivate(): void {
    super.deactivate()
    this.#drawEndListener?.remove()
    this.#drawEndListener = null
  }

  #select(geometry: Geometry): void {
    const { editor, layers } = this.settings
    editor._hideAttributeInspector()
    const method = this._activeMenuTool?._selectMethod
    void editor._selectionHelper.selectFeaturesByGeometry(layers, geometry, method, () =>
      this.options.onFinished?.(),
    )
  }
}

/** Gives the layer a symbol for selected features, unless it already has one. */
function ensureSelectionSymbol(layer: FeatureLayer): void {
  const outline = new SimpleLineSymbol('solid', [0, 0, 0], 1)
  const symbols = {
    corvaneGeometryPoint: () => new SimpleMarkerSymbol('circle', 10, outline, [255, 0, 0, 0.5]),
    corvaneGeometryPolyline: () => new SimpleLineSymbol('solid', [0, 200, 255], 2),
    corvaneGeometryPolygon: () => new SimpleFillSymbol('solid', outline, [0, 200, 255, 0.5]),
  }
  const symbol = symbols[layer.geometryType as keyof typeof symbols]?.()
  layer.setSelectionSymbol(layer.getSelectionSymbol() ?? symbol ?? null)
}
