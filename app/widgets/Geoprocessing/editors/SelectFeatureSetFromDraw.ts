import { getJsonType } from 'corvane/geometry/jsonUtils'
import type Graphic from 'corvane/graphic'
import FeatureSet from 'corvane/tasks/FeatureSet'
import DrawBox from 'kesto/controls/DrawBox'
import BaseEditor, { type EditorArguments } from '../BaseEditor'
import LayerOrderUtil from '../LayerOrderUtil'

/** Lets the user draw features on the map. */
export default class SelectFeatureSetFromDraw extends BaseEditor {
  override editorName = 'SelectFeatureSetFromDraw'
  #drawBox: DrawBox

  constructor(args: EditorArguments) {
    super(args, { baseClass: 'kesto-gp-editor-draw' })
    const { map, param, config, widgetUID = '' } = this
    const { types, showClear, pointSymbol, polylineSymbol, polygonSymbol } = args
    const symbols = { pointSymbol, polylineSymbol, polygonSymbol }
    const drawLayerId = widgetUID + param.name
    this.#drawBox = this.own(new DrawBox({ types, showClear, ...symbols, drawLayerId })).placeAt(this)
    this.#drawBox.on('draw-end', (graphic) => this.#removeOtherTypes(graphic))
    map.addLayer(
      this.#drawBox.drawLayer,
      new LayerOrderUtil(config, map).findAdjacentIndex(param.name, widgetUID),
    )
    this.#drawBox.setMap(map)
  }

  override getValue(): FeatureSet | null {
    const { graphics } = this.#drawBox.drawLayer
    const geometry = graphics[0]?.geometry
    if (!geometry) return null
    const { spatialReference } = geometry
    const set = new FeatureSet()
    return Object.assign(set, { features: graphics, geometryType: getJsonType(geometry), spatialReference })
  }

  override clear(): void {
    this.#drawBox.clear()
  }

  override deactivate(): void {
    this.#drawBox.deactivate()
  }

  /** A feature set has a single geometry type, so drawing another type deletes the previous features. */
  #removeOtherTypes({ geometry }: Graphic): void {
    const { drawLayer } = this.#drawBox
    drawLayer.removeAll(drawLayer.graphics.filter((other) => other.geometry?.type !== geometry?.type))
  }
}
