import Extent from '../../geometry/Extent'
import type Layer from '../../layers/layer'
import type CorvaneMap from '../../map'
import holdPicture from '../../map/holdPicture'
import { inReference, whenProjectable } from '../../map/inReference'
import jsapi from '../../nls/jsapi'
import { secure } from '../../orlune/sharingUrl'
import { isKnown } from '../../orlune/webMap/kinds'
import readDescription from '../../readDescription'
import _EventedWidget from '../_EventedWidget'
import type Basemap from '../Basemap'
import type BasemapLayer from '../BasemapLayer'
import makeLayer, { entryOf } from './makeLayer'

type Events = { load: object; error: string; 'selection-change': object }

/** Milliseconds to wait for a service's description. */
const patience = 15_000
const noTiles =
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
    isWanted: () => boolean = () => true,
  ): Promise<boolean> {
    for (const layer of layers) if (layer.url) layer.url = secure(layer.url)
    const asked = layers.filter(({ url, type, isReference }) => url && !type && !isReference)
    try {
      await Promise.all(asked.map((layer) => this._getServiceInfo(layer)))
    } catch (error) {
      console.warn(error)
      if (isWanted()) basemap.tellNoAccess()
      return false
    }
    if (!isWanted() || !(await this.#accepts(layers))) return false
    // Create all new layers before removing the first old one.
    const { made, troubles } = await this.#make(layers.filter(({ isReference }) => !isReference))
    if (!isWanted()) return false
    for (const trouble of troubles) this.fail(trouble)
    if (!made.length) {
      if (!troubles.size) basemap.tellNoAccess()
      return false
    }
    await this.#goWhereItIs(asked)
    if (!isWanted() || this.destroyed || this.map.destroyed) return false
    // Layers that need a key couldn't be restored, because the key belongs to the gallery and not to the map.
    this.map.chosenBase = layers.some(({ type }) => type?.includes('BingMaps')) ? null : layers.map(entryOf)
    this._switchBasemapLayers(made)
    await this._updateReferenceLayer(layers, isWanted)
    return true
  }

  async _getServiceInfo(layer: BasemapLayer): Promise<void> {
    layer.serviceInfoResponse ??= await readDescription(layer.url!, { timeout: patience })
  }

  /** Moves the map to the area that the basemap covers, if it shows hardly any of that. */
  async #goWhereItIs(layers: BasemapLayer[]): Promise<void> {
    const { map } = this
    const extents = layers.flatMap(({ serviceInfoResponse: info }) => {
      const json = info?.fullExtent ?? info?.extent
      return json ? [new Extent(json)] : []
    })
    if (!extents.length || !map.extent) return
    const reference = map.spatialReference
    const known = whenProjectable(
      extents.map((extent) => extent.spatialReference),
      () =>
        extents.map((extent) => inReference(extent, reference)).reduce((all, extent) => all.union(extent)),
    )
    // If the services' extents can't be converted, the map doesn't move.
    const whole = await Promise.resolve(known).catch(() => null)
    if (whole && this._getIntersectionPercent(whole, map.extent) < 5) await map.setExtent(whole, true)
  }

  /** The percentage of `view` that `extent` covers. */
  _getIntersectionPercent(extent: Extent, view: Extent): number {
    const area = (part: Extent | null) => (part ? part.getWidth() * part.getHeight() : 0)
    const covered = view.normalize().map((part) => area(extent.intersection(part)))
    return (100 * covered.reduce((sum, part) => sum + part, 0)) / area(view)
  }

  #takesTiles(): boolean {
    return !this.map.layerIds.length || this.map.getNumLevels() > 0
  }

  async #accepts(layers: BasemapLayer[]): Promise<boolean> {
    const [first] = layers
    if (layers.some(({ type }) => type === 'VectorTileLayer') && !(await this._checkVTLSupport())) {
      this.fail(
        'Unable to switch basemap because layer type is not supported by your current browser version.',
      )
      return false
    }
    if (!first || !isTiled(first) || this.#takesTiles()) return true
    this.fail(noTiles)
    return false
  }

  /** The layers that could be created, and the error messages for the others. */
  async #make(records: BasemapLayer[]): Promise<{ made: Layer[]; troubles: Set<string> }> {
    const { bingMapsKey } = this
    const troubles = new Set<string>()
    const takesTiles = this.#takesTiles()
    const layers = await Promise.all(
      records.map(async (record) => {
        if (record.type?.includes('BingMaps') && !bingMapsKey) {
          troubles.add('Invalid Bing Maps key.')
          return null
        }
        if (isTiled(record) && record.type !== 'VectorTileLayer' && !takesTiles) {
          troubles.add(noTiles)
          return null
        }
        return makeLayer(record, { bingMapsKey, takesTiles })
      }),
    )
    return { made: layers.filter((layer) => layer !== null), troubles }
  }

  _switchBasemapLayers(layers: Layer[]): void {
    const { map } = this
    holdPicture(map, this.#layersOf('basemap'))
    this._removeBasemapLayers()
    for (const [index, layer] of layers.entries()) {
      this.mark(layer, 'basemap')
      map.addLayer(layer, index)
      // A service with a valid description may still fail to send images.
      layer.once('update-end', () => {
        if (layer.drawingError && map.layers.includes(layer)) this.fail(layer.drawingError)
      })
    }
    this.isSelecting = false
    this.onSelectionChange()
  }

  _removeBasemapLayers(): void {
    for (const layer of this.#layersOf('basemap')) this.map.removeLayer(layer)
  }

  /** Replaces the layers that the basemap shows above all others. Each new one is added when it has loaded. */
  async _updateReferenceLayer(layers: BasemapLayer[], isWanted: () => boolean): Promise<void> {
    const { map, bingMapsKey } = this
    for (const layer of this.#layersOf('reference')) map.removeLayer(layer)
    for (const record of layers.filter(({ isReference }) => isReference)) {
      try {
        if (!record.type) await this._getServiceInfo(record)
        const layer = await makeLayer(record, { bingMapsKey, takesTiles: true })
        if (!isWanted() || map.destroyed) return
        if (!layer) continue
        this.mark(layer, 'reference')
        map.addLayer(layer)
      } catch (error) {
        console.error('A reference layer of the basemap is missing.', error)
        if (isWanted() && !map.destroyed) this.fail(jsapi.map.noNames)
      }
    }
  }

  async _checkVTLSupport(): Promise<boolean> {
    return isKnown('VectorTileLayer')
  }

  #layersOf(part: 'basemap' | 'reference'): Layer[] {
    return this.map.layers.filter((layer) => layer._basemapGalleryLayerType === part)
  }

  protected mark(layer: Layer | undefined, part: 'basemap' | 'reference'): void {
    if (layer) layer._basemapGalleryLayerType = part
  }

  protected fail(message: string): void {
    this.onError(`${this.declaredClass}: ${message}`)
  }
}

/** Whether layers of this type have only tiles. */
function isTiled({ type = '' }: BasemapLayer): boolean {
  return /^(OpenStreetMap|WebTiledLayer|VectorTileLayer)$/.test(type) || type.includes('BingMaps')
}
