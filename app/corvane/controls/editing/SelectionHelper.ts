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
import drawUntilUpdate from './selection/drawUntilUpdate'
import ExclusionFilter from './selection/ExclusionFilter'

export interface SelectionSettings {
  map: CorvaneMap
  layers: FeatureLayer[]
  /** The maximum distance between a click and a feature that it selects, in pixels. */
  singleSelectionTolerance: number
}

/** Milliseconds after which a layer is skipped, so that it doesn't hold up the others. */
const timeout = 10_000

const texts = jsapi.widgets.editor.saving

type Callback = (features: Graphic[]) => void

/**
 * Selects features for editing. Some layers draw only their selected features, and a map service draws the others. The
 * selected ones are then left out of the service's image.
 */
export default class SelectionHelper {
  readonly declaredClass = 'corvane.controls.editing.SelectionHelper'
  /** Changes when a selection starts or is cleared, so that callers can tell whether a response still matters. */
  changeId = 0
  /** The layers that failed or didn't respond in the last selection. */
  failedLayers: FeatureLayer[] = []
  /** The notice about `failedLayers`. */
  #notice: Handle | null = null
  #settings: SelectionSettings
  #exclusionFilters: ExclusionFilter[]

  constructor(settings: SelectionSettings) {
    this.#settings = settings
    const selectionLayers = settings.layers.filter((layer) => layer._isSelOnly && this.findMapService(layer))
    this.#exclusionFilters = [...new Set(selectionLayers.map((layer) => this.findMapService(layer)!))].map(
      (service) => {
        service.setDisableClientCaching(true)
        return new ExclusionFilter(
          service,
          selectionLayers.filter((layer) => this.findMapService(layer) === service),
        )
      },
    )
  }

  /** The map service that also draws the layer's features. */
  findMapService({ _url }: FeatureLayer): MapServiceLayer | null {
    const { map } = this.#settings
    const path = _url?.path.toLowerCase() ?? ''
    const isMatch = (layer: Layer | undefined): layer is MapServiceLayer => {
      if (layer?.declaredClass !== 'corvane.layers.OrluneDynamicMapServiceLayer' || !layer.url) return false
      const service = layer.url
        .replace(/[?#].*/, '')
        .toLowerCase()
        .replace('mapserver', 'featureserver')
      return path === service || path.startsWith(`${service}/`)
    }
    return map.layerIds.map((id) => map.getLayer(id)).find(isMatch) ?? null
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
    if (isNew) this.changeId++
    const { changeId } = this
    const visibleLayers = layers.filter((layer) => layer.visible && layer._isMapAtVisibleScale)
    const selecting = Promise.all(visibleLayers.map((layer) => this.#select(layer, query, method)))
    const results = await showNoticeWhile(this.#settings.map, texts.NLS_selecting, selecting)
    this.failedLayers = visibleLayers.filter((_, index) => results[index] instanceof Error)
    // Clear the old selection in layers that are hidden or have failed. Otherwise, Delete would include it.
    if (isNew && changeId === this.changeId)
      for (const layer of this.#settings.layers)
        if (!visibleLayers.includes(layer) || this.failedLayers.includes(layer)) this.#clearLayer(layer)
    this.#notice?.remove()
    this.#notice = null
    if (this.failedLayers.length) this.#showFailure(results.find((result) => result instanceof Error)!)
    for (const filter of this.#exclusionFilters) filter.update()
    const features = results.flatMap((result) => (result instanceof Error ? [] : result))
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
    const target = isEmpty ? new Point(geometry.xmax, geometry.ymax, geometry.spatialReference) : geometry
    const area = target instanceof Point ? this.#getSearchArea(target, tolerance) : target
    return this.selectFeatures(layers, { geometry: area }, method, callback)
  }

  /** Keeps the current selection, even if a query that would change it is still running. */
  keepSelection(): void {
    this.changeId++
    for (const layer of this.#settings.layers) layer._keepSelection()
  }

  /** With `skipRefresh`, the caller has to refresh the map services. */
  clearSelection(skipRefresh = false): void {
    this.changeId++
    for (const layer of this.#settings.layers) this.#clearLayer(layer, skipRefresh)
    for (const filter of this.#exclusionFilters) filter.update(skipRefresh)
  }

  destroy(): void {
    for (const filter of this.#exclusionFilters.splice(0)) filter.destroy()
  }

  async #select(layer: FeatureLayer, query: Partial<Query>, method: number): Promise<Graphic[] | Error> {
    const previous = layer.getSelectedFeatures()
    const request = layer.selectFeatures(query, method)
    const timer = setTimeout(() => request.cancel(new Error(texts.NLS_tooLate)), timeout)
    try {
      const features = await request
      const stillSelected = new Set(layer.getSelectedFeatures())
      this.#drawDeselected(
        previous.filter((graphic) => !stillSelected.has(graphic)),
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

  #clearLayer(layer: FeatureLayer, skipRefresh = false): void {
    const deselected = layer.getSelectedFeatures()
    if (!deselected.length) return
    layer.clearSelection()
    if (!skipRefresh) this.#drawDeselected(deselected, layer)
  }

  #showFailure({ message: reason }: Error): void {
    const layerNames = this.failedLayers.map(({ name }) => name).join(', ')
    this.#notice = showMapNotice(
      this.#settings.map,
      substitute({ layer: layerNames, reason }, texts.NLS_notSelected),
    )
  }

  #drawDeselected(features: Graphic[], layer: FeatureLayer): void {
    const service = layer._isSelOnly && features.length && this.findMapService(layer)
    if (service) drawUntilUpdate(features, layer, service)
  }

  #getSearchArea(point: Point, tolerance: number): Extent {
    const { map } = this.#settings
    const { x, y } = map.toScreen(point, true)
    const bottomLeft = map.toMap(new ScreenPoint(x - tolerance, y + tolerance))
    const topRight = map.toMap(new ScreenPoint(x + tolerance, y - tolerance))
    return new Extent(bottomLeft.x, bottomLeft.y, topRight.x, topRight.y, map.spatialReference)
  }
}
