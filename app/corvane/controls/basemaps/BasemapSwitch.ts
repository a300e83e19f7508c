import Extent from '../../geometry/Extent'
import type Layer from '../../layers/layer'
import type CorvaneMap from '../../map'
import { convertExtent, whenProjectable } from '../../map/reproject'
import showTemporarySnapshot from '../../map/showTemporarySnapshot'
import jsapi from '../../nls/jsapi'
import { secure } from '../../orlune/sharingUrl'
import { isSupported } from '../../orlune/webMap/loadLayerClass'
import readDescription from '../../readDescription'
import _EventedWidget from '../_EventedWidget'
import type Basemap from '../Basemap'
import type BasemapLayer from '../BasemapLayer'
import makeLayer, { toWebMapEntry } from './makeLayer'

type Events = { load: object; error: string; 'selection-change': object }

/** Milliseconds to wait for a service's description. */
const infoTimeout = 15_000
const tilesUnsupported =
  'Unable to switch basemap because new basemap is a tiled service and cannot be loaded as a dynamic layer.'

/** Switches a map from one basemap to another. */
export default abstract class BasemapSwitch extends _EventedWidget<Events> {
  map!: CorvaneMap
  bingMapsKey?: string
  /** Whether the map doesn't show the selected basemap yet. */
  isSelecting = false
  onError = this.hook<[message: string]>('error')
  onSelectionChange = this.hook('selection-change')

  /** Reads the descriptions of a basemap's services, and switches to it. Returns false if the map stays as it is. */
  async _getServiceInfos(
    basemap: Basemap,
    layers: BasemapLayer[],
    isCurrent: () => boolean = () => true,
  ): Promise<boolean> {
    for (const layer of layers) if (layer.url) layer.url = secure(layer.url)
    const serviceLayers = layers.filter(({ url, type, isReference }) => url && !type && !isReference)
    try {
      await Promise.all(serviceLayers.map((layer) => this._getServiceInfo(layer)))
    } catch (error) {
      console.warn(error)
      if (isCurrent()) basemap.reportNoAccess()
      return false
    }
    if (!isCurrent() || !(await this.#checkSupport(layers))) return false
    // Create all new layers before removing the first old one.
    const { created, errors } = await this.#createLayers(layers.filter(({ isReference }) => !isReference))
    if (!isCurrent()) return false
    for (const message of errors) this.reportError(message)
    if (!created.length) {
      if (!errors.size) basemap.reportNoAccess()
      return false
    }
    await this.#moveToBasemap(serviceLayers)
    if (!isCurrent() || this.destroyed || this.map.destroyed) return false
    // Layers that need a key couldn't be restored, because the key belongs to the gallery and not to the map.
    this.map.selectedBasemap = layers.some(({ type }) => type?.includes('BingMaps'))
      ? null
      : layers.map(toWebMapEntry)
    this._switchBasemapLayers(created)
    await this._updateReferenceLayer(layers, isCurrent)
    return true
  }

  async _getServiceInfo(layer: BasemapLayer): Promise<void> {
    layer.serviceInfoResponse ??= await readDescription(layer.url!, { timeout: infoTimeout })
  }

  /** Moves the map to the area that the basemap covers, if it shows hardly any of that. */
  async #moveToBasemap(layers: BasemapLayer[]): Promise<void> {
    const { map } = this
    const extents = layers.flatMap(({ serviceInfoResponse: info }) => {
      const json = info?.fullExtent ?? info?.extent
      return json ? [new Extent(json)] : []
    })
    if (!extents.length || !map.extent) return
    const reference = map.spatialReference
    const joinedExtent = whenProjectable(
      extents.map((extent) => extent.spatialReference),
      () =>
        extents.map((extent) => convertExtent(extent, reference)).reduce((all, extent) => all.union(extent)),
    )
    // If the services' extents can't be converted, the map doesn't move.
    const fullExtent = await Promise.resolve(joinedExtent).catch(() => null)
    if (fullExtent && this._getIntersectionPercent(fullExtent, map.extent) < 5)
      await map.setExtent(fullExtent, true)
  }

  /** The percentage of `view` that `extent` covers. */
  _getIntersectionPercent(extent: Extent, view: Extent): number {
    const getArea = (part: Extent | null) => (part ? part.getWidth() * part.getHeight() : 0)
    const covered = view.normalize().map((part) => getArea(extent.intersection(part)))
    return (100 * covered.reduce((sum, part) => sum + part, 0)) / getArea(view)
  }

  #canShowTiles(): boolean {
    return !this.map.layerIds.length || this.map.getNumLevels() > 0
  }

  async #checkSupport(layers: BasemapLayer[]): Promise<boolean> {
    const [first] = layers
    if (layers.some(({ type }) => type === 'VectorTileLayer') && !(await this._checkVTLSupport())) {
      this.reportError(
        'Unable to switch basemap because layer type is not supported by your current browser version.',
      )
      return false
    }
    if (!first || !isTiled(first) || this.#canShowTiles()) return true
    this.reportError(tilesUnsupported)
    return false
  }

  /** The layers that could be created, and the error messages for the others. */
  async #createLayers(records: BasemapLayer[]): Promise<{ created: Layer[]; errors: Set<string> }> {
    const { bingMapsKey } = this
    const errors = new Set<string>()
    const canShowTiles = this.#canShowTiles()
    const layers = await Promise.all(
      records.map(async (record) => {
        if (record.type?.includes('BingMaps') && !bingMapsKey) {
          errors.add('Invalid Bing Maps key.')
          return null
        }
        if (isTiled(record) && record.type !== 'VectorTileLayer' && !canShowTiles) {
          errors.add(tilesUnsupported)
          return null
        }
        return makeLayer(record, { bingMapsKey, canShowTiles })
      }),
    )
    return { created: layers.filter((layer) => layer !== null), errors }
  }

  _switchBasemapLayers(layers: Layer[]): void {
    const { map } = this
    showTemporarySnapshot(map, this.#findLayers('basemap'))
    this._removeBasemapLayers()
    for (const [index, layer] of layers.entries()) {
      this.setLayerType(layer, 'basemap')
      map.addLayer(layer, index)
      // A service with a valid description may still fail to send images.
      layer.once('update-end', () => {
        if (layer.drawingError && map.layers.includes(layer)) this.reportError(layer.drawingError)
      })
    }
    this.isSelecting = false
    this.onSelectionChange()
  }

  _removeBasemapLayers(): void {
    for (const layer of this.#findLayers('basemap')) this.map.removeLayer(layer)
  }

  /** Replaces the layers that the basemap shows above all others. Each new one is added when it has loaded. */
  async _updateReferenceLayer(layers: BasemapLayer[], isCurrent: () => boolean): Promise<void> {
    const { map, bingMapsKey } = this
    for (const layer of this.#findLayers('reference')) map.removeLayer(layer)
    for (const record of layers.filter(({ isReference }) => isReference)) {
      try {
        if (!record.type) await this._getServiceInfo(record)
        const layer = await makeLayer(record, { bingMapsKey, canShowTiles: true })
        if (!isCurrent() || map.destroyed) return
        if (!layer) continue
        this.setLayerType(layer, 'reference')
        map.addLayer(layer)
      } catch (error) {
        console.error('A reference layer of the basemap is missing.', error)
        if (isCurrent() && !map.destroyed) this.reportError(jsapi.map.noNames)
      }
    }
  }

  async _checkVTLSupport(): Promise<boolean> {
    return isSupported('VectorTileLayer')
  }

  #findLayers(type: 'basemap' | 'reference'): Layer[] {
    return this.map.layers.filter((layer) => layer._basemapGalleryLayerType === type)
  }

  protected setLayerType(layer: Layer | undefined, type: 'basemap' | 'reference'): void {
    if (layer) layer._basemapGalleryLayerType = type
  }

  protected reportError(message: string): void {
    this.onError(`${this.declaredClass}: ${message}`)
  }
}

/** Whether layers of this type have only tiles. */
function isTiled({ type = '' }: BasemapLayer): boolean {
  return /^(OpenStreetMap|WebTiledLayer|VectorTileLayer)$/.test(type) || type.includes('BingMaps')
}
