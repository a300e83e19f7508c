import type Handle from 'toolkit/Handle'
import Extent from '../../geometry/Extent'
import type Geometry from '../../geometry/Geometry'
import Point from '../../geometry/Point'
import ScreenPoint from '../../geometry/ScreenPoint'
import type Graphic from '../../graphic'
import { substitute } from '../../lang'
import FeatureLayer from '../../layers/FeatureLayer'
import type Layer from '../../layers/layer'
import type MapServiceLayer from '../../layers/OrluneDynamicMapServiceLayer'
import type CorvaneMap from '../../map'
import showMapNotice from '../../map/showMapNotice'
import showNoticeWhile from '../../map/showNoticeWhile'
import jsapi from '../../nls/jsapi'
import type Query from '../../tasks/query'
import LeftOut from './selection/LeftOut'
import standIns from './selection/standIns'

export interface SelectionSettings {
  map: CorvaneMap
  layers: FeatureLayer[]
  /** The maximum distance between a click and a feature that it selects, in pixels. */
  singleSelectionTolerance: number
}

/** Milliseconds after which a layer is skipped, so that it doesn't hold up the others. */
const patience = 10_000

const texts = jsapi.widgets.editor.saving

type Callback = (features: Graphic[]) => void

/**
 * Selects features for editing. Some layers draw only their selected features, and a map service draws the others. The
 * selected ones are then left out of the service's image.
 */
export default class SelectionHelper {
  readonly declaredClass = 'corvane.controls.editing.SelectionHelper'
  /** Changes when a selection starts or is cleared, so that callers can tell whether a response still matters. */
  turn = 0
  /** The layers that failed or didn't respond in the last selection. */
  silent: FeatureLayer[] = []
  /** The notice about the `silent` layers. */
  #told: Handle | null = null
  #settings: SelectionSettings
  #leftOut: LeftOut[]

  constructor(settings: SelectionSettings) {
    this.#settings = settings
    const drawn = settings.layers.filter((layer) => layer._isSelOnly && this.findMapService(layer))
    this.#leftOut = [...new Set(drawn.map((layer) => this.findMapService(layer)!))].map((service) => {
      service.setDisableClientCaching(true)
      return new LeftOut(
        service,
        drawn.filter((layer) => this.findMapService(layer) === service),
      )
    })
  }

  /** The map service that also draws the layer's features. */
  findMapService({ _url }: FeatureLayer): MapServiceLayer | null {
    const { map } = this.#settings
    const path = _url?.path.toLowerCase() ?? ''
    const isIts = (layer: Layer | undefined): layer is MapServiceLayer => {
      if (layer?.declaredClass !== 'corvane.layers.OrluneDynamicMapServiceLayer' || !layer.url) return false
      const service = layer.url
        .replace(/[?#].*/, '')
        .toLowerCase()
        .replace('mapserver', 'featureserver')
      return path === service || path.startsWith(`${service}/`)
    }
    return map.layerIds.map((id) => map.getLayer(id)).find(isIts) ?? null
  }

  /**
   * Returns the selected features of all layers, and passes them to the callback once. Layers that fail are left out.
   */
  async selectFeatures(
    layers: FeatureLayer[],
    query: Partial<Query>,
    method: number = FeatureLayer.SELECTION_NEW,
    callback?: Callback | null,
  ): Promise<Graphic[]> {
    const isNew = method === FeatureLayer.SELECTION_NEW
    if (isNew) this.turn++
    const { turn } = this
    const asked = layers.filter((layer) => layer.visible && layer._isMapAtVisibleScale)
    const asking = Promise.all(asked.map((layer) => this.#select(layer, query, method)))
    const answers = await showNoticeWhile(this.#settings.map, texts.NLS_selecting, asking)
    this.silent = asked.filter((_, index) => answers[index] instanceof Error)
    // Clear the old selection in layers that are hidden or have failed. Otherwise, Delete would include it.
    if (isNew && turn === this.turn)
      for (const layer of this.#settings.layers)
        if (!asked.includes(layer) || this.silent.includes(layer)) this.#leave(layer)
    this.#told?.remove()
    this.#told = null
    if (this.silent.length) this.#tell(answers.find((answer) => answer instanceof Error)!)
    for (const leftOut of this.#leftOut) leftOut.update()
    const features = answers.flatMap((answer) => (answer instanceof Error ? [] : answer))
    callback?.(features)
    return features
  }

  /** A point, or an extent without a size, selects everything within the tolerance around it. */
  selectFeaturesByGeometry(
    layers: FeatureLayer[],
    geometry: Geometry,
    method: number = FeatureLayer.SELECTION_NEW,
    callback?: Callback | null,
    tolerance = this.#settings.singleSelectionTolerance,
  ): Promise<Graphic[]> {
    const isEmpty =
      geometry instanceof Extent && geometry.xmin === geometry.xmax && geometry.ymin === geometry.ymax
    const place = isEmpty ? new Point(geometry.xmax, geometry.ymax, geometry.spatialReference) : geometry
    const area = place instanceof Point ? this.#around(place, tolerance) : place
    return this.selectFeatures(layers, { geometry: area }, method, callback)
  }

  /** Keeps the current selection, even if a query that would change it is still running. */
  keepSelection(): void {
    this.turn++
    for (const layer of this.#settings.layers) layer._keepSelection()
  }

  /** With `isQuiet`, the caller has to refresh the map services. */
  clearSelection(isQuiet = false): void {
    this.turn++
    for (const layer of this.#settings.layers) this.#leave(layer, isQuiet)
    for (const leftOut of this.#leftOut) leftOut.update(isQuiet)
  }

  destroy(): void {
    for (const leftOut of this.#leftOut.splice(0)) leftOut.destroy()
  }

  async #select(layer: FeatureLayer, query: Partial<Query>, method: number): Promise<Graphic[] | Error> {
    const before = layer.getSelectedFeatures()
    const asked = layer.selectFeatures(query, method)
    const timer = setTimeout(() => asked.cancel(new Error(texts.NLS_tooLate)), patience)
    try {
      const features = await asked
      const left = new Set(layer.getSelectedFeatures())
      this.#standIn(
        before.filter((graphic) => !left.has(graphic)),
        layer,
      )
      return features.flatMap(
        ({ attributes }) => layer.getFeature(attributes[layer.objectIdField] as number) ?? [],
      )
    } catch (error) {
      console.error(error)
      return error as Error
    } finally {
      clearTimeout(timer)
    }
  }

  #leave(layer: FeatureLayer, isQuiet = false): void {
    const left = layer.getSelectedFeatures()
    if (!left.length) return
    layer.clearSelection()
    if (!isQuiet) this.#standIn(left, layer)
  }

  #tell({ message: reason }: Error): void {
    const layer = this.silent.map(({ name }) => name).join(', ')
    this.#told = showMapNotice(this.#settings.map, substitute({ layer, reason }, texts.NLS_notSelected))
  }

  #standIn(features: Graphic[], layer: FeatureLayer): void {
    const service = layer._isSelOnly && features.length && this.findMapService(layer)
    if (service) standIns(features, layer, service)
  }

  #around(place: Point, tolerance: number): Extent {
    const { map } = this.#settings
    const { x, y } = map.toScreen(place, true)
    const from = map.toMap(new ScreenPoint(x - tolerance, y + tolerance))
    const to = map.toMap(new ScreenPoint(x + tolerance, y - tolerance))
    return new Extent(from.x, from.y, to.x, to.y, map.spatialReference)
  }
}
