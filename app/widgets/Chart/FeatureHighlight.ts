import Graphic from 'corvane/graphic'
import GraphicsLayer from 'corvane/layers/GraphicsLayer'
import type CorvaneMap from 'corvane/map'
import goTo from 'corvane/map/goTo'
import SimpleRenderer from 'corvane/renderers/SimpleRenderer'
import { fromJson } from 'corvane/symbols/jsonUtils'
import type { SymbolJSON } from 'corvane/symbols/MapSymbol'
import { getTypeByGeometryType } from 'kesto/utils/fields'
import type { ChartTask } from './ChartConfig'
import { defaultHighlightColor } from './defaults'

/** Marks the features of one chart item on the map, above all features of the chart, and zooms to them. */
export default class FeatureHighlight {
  #highlightLayer = new GraphicsLayer()

  constructor(
    private map: CorvaneMap,
    private resultLayer: GraphicsLayer,
    task: ChartTask,
    geometryType: string,
  ) {
    const symbol = createHighlightSymbol(task, getTypeByGeometryType(geometryType))
    this.#highlightLayer.setRenderer(new SimpleRenderer(fromJson(symbol)))
    // Let pointer events through to the marked features.
    this.#highlightLayer.disableMouseEvents()
  }

  mark(features: Graphic[]): void {
    this.unmark()
    if (!this.#areFeaturesVisible) return
    for (const { geometry, attributes } of features)
      if (geometry) this.#highlightLayer.add(new Graphic(geometry, null, attributes))
    this.map.addLayer(this.#highlightLayer)
  }

  unmark(): void {
    if (!this.#highlightLayer.getMap()) return
    this.map.removeLayer(this.#highlightLayer)
    this.#highlightLayer.clear()
  }

  async goTo(features: Graphic[]): Promise<void> {
    if (!this.#areFeaturesVisible) return
    const { map } = this
    // A single point is shown at two thirds of the map's zoom levels.
    const scale = map.getScale(map.getMinZoom() + Math.floor((2 * map.getNumLevels()) / 3))
    await goTo(map, features, { expand: 1.4, scale })
  }

  get #areFeaturesVisible(): boolean {
    return this.resultLayer.visible && !!this.resultLayer.getMap()
  }
}

function createHighlightSymbol(
  { symbol, highLightColor = defaultHighlightColor }: ChartTask,
  kind: string,
): SymbolJSON {
  const [r, g, b] = [1, 3, 5].map((i) => Number.parseInt(highLightColor.slice(i, i + 2), 16))
  const color = [r, g, b, 255] as number[]
  const { size = 0, width = 0, height = 0 } = (symbol ?? {}) as Record<string, number>
  const line = { type: 'corvaneSLS', style: 'corvaneSLSSolid', color }
  if (kind === 'polyline') return { ...line, width: Math.max(4, width + 2) }
  if (kind === 'polygon')
    return {
      type: 'corvaneSFS',
      style: 'corvaneSFSSolid',
      color: [r, g, b, 50] as number[],
      outline: { ...line, width: 1.5 },
    }
  return {
    type: 'corvaneSMS',
    style: 'corvaneSMSSquare',
    color: [255, 255, 255, 0],
    size: 1 + Math.max(size, width, height, 18),
    outline: { ...line, width: 0.75 },
  }
}
