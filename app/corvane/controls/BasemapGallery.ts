import '../css/BasemapGallery.css'
import { toElement } from 'toolkit/template'
import type Extent from '../geometry/Extent'
import ExtentClass from '../geometry/Extent'
import kernel from '../kernel'
import type Layer from '../layers/layer'
import type CorvaneMap from '../map'
import holdPicture from '../map/holdPicture'
import { inReference, whenKnown } from '../map/inReference'
import { isKnown } from '../orlune/webMap/kinds'
import request from '../request'
import _EventedWidget from './_EventedWidget'
import Basemap, { type BasemapOptions } from './Basemap'
import type BasemapLayer from './BasemapLayer'
import findInPortal, { type GroupChoice } from './basemaps/findInPortal'
import makeLayer from './basemaps/makeLayer'
import transparent from './images/transparent.gif'

export interface BasemapGalleryOptions {
  map?: CorvaneMap | null
  basemaps?: Basemap[]
  /** False: the portal's own base maps aren't added. */
  showOrluneBasemaps?: boolean
  bingMapsKey?: string
  portalUrl?: string
  /** Ids of layers that form the current base map, and of those that lie above all others for it. */
  basemapIds?: string[]
  referenceIds?: string[]
  basemapsGroup?: GroupChoice | null
}

type Events = { load: object; error: string; 'selection-change': object }

let count = 0

/** Base maps to choose from. It takes the map from one to another, with or without a display of its own. */
export default class BasemapGallery extends _EventedWidget<Events> {
  override readonly declaredClass = 'corvane.controls.BasemapGallery'
  map: CorvaneMap
  basemaps: Basemap[]
  bingMapsKey?: string
  /** The portal's sharing address. */
  orluneUrl: string
  /** Whether all base maps are known. */
  loaded = false
  /** Whether a base map was chosen that the map doesn't show yet. */
  isSelecting = false

  onError = this.hook<[message: string]>('error')
  onSelectionChange = this.hook('selection-change')

  #selected: Basemap | null = null
  #hasDisplay: boolean
  #supportsVectorTiles = false
  /** Counts the choices: what arrives for an earlier one comes too late. */
  #choice = 0

  constructor(options: BasemapGalleryOptions, node?: HTMLElement | string | null) {
    super({ template: '<div class="corvaneBasemapGallery"></div>' }, node)
    this.#hasDisplay = !!node
    this.map = options.map!
    if (!options.map) console.error(`${this.declaredClass}: Unable to find the 'map' property in parameters`)
    this.basemaps = [...(options.basemaps ?? [])]
    this.bingMapsKey = options.bingMapsKey || undefined
    this.orluneUrl = sharingUrlOf(options.portalUrl)
    for (const basemap of this.basemaps) this.#complete(basemap)
    for (const id of options.basemapIds ?? []) this.#mark(options.map?.getLayer(id), 'basemap')
    for (const id of options.referenceIds ?? []) this.#mark(options.map?.getLayer(id), 'reference')

    const { basemapsGroup: group } = options
    if (group?.id || (group?.owner && group.title)) void this._findCustomBasemapsGroup(group)
    else if (options.showOrluneBasemaps !== false) void this._findCustomBasemapsGroup(null)
    // Whoever made the gallery has a chance to listen.
    else queueMicrotask(() => this._finishStartup())
    void this._checkVTLSupport().then((answer) => (this.#supportsVectorTiles = answer))
  }

  get(id: string): Basemap | undefined {
    return this.basemaps.find((basemap) => basemap.id === id)
  }

  getSelected(): Basemap | null {
    return this.#selected
  }

  /** Takes the map to a base map; resolves when it is there or has told why not. */
  async select(id: string): Promise<void> {
    const basemap = this.get(id)
    if (!basemap) return
    const choice = ++this.#choice
    const before = this.#selected
    this.isSelecting = true
    this.markSelected(basemap)
    let isDone = false
    try {
      // The base map tells itself why it has no layers.
      const layers = await Promise.resolve(basemap.getLayers(this.orluneUrl)).catch(() => [])
      if (layers.length) isDone = await this._getServiceInfos(basemap, layers, () => choice === this.#choice)
    } catch (error) {
      console.error(error)
    }
    if (choice !== this.#choice) return
    this.isSelecting = false
    if (!isDone) this.markSelected(before)
  }

  /** Shows a base map as the chosen one; the map stays as it is. */
  markSelected(basemap: Basemap | null): void {
    this.#selected = basemap
    for (const node of this.domNode.querySelectorAll('.corvaneBasemapGalleryNode')) {
      const isSelected = !!basemap && node.id === nodeId(basemap)
      node.classList.toggle('corvaneBasemapGallerySelectedNode', isSelected)
      node.querySelector('a')!.ariaCurrent = String(isSelected)
    }
  }

  // Start

  #complete(basemap: Basemap): void {
    basemap.id ||= this._getUniqueId()
    basemap.basemapGallery ??= this
    for (const layer of basemap.layers ?? []) {
      layer.opacity = layer.opacity! >= 0 ? layer.opacity : 1
      layer.visibility = true
    }
  }

  _getUniqueId(): string {
    let id: string
    do id = `basemap_${count++}`
    while (this.get(id))
    return id
  }

  /** The base maps of a group come before those that were given; without a group, the portal's own. */
  async _findCustomBasemapsGroup(group: GroupChoice | null): Promise<void> {
    try {
      this._handleOrluneBasemapsResponse(
        await findInPortal(this.orluneUrl, { group, withBing: !!this.bingMapsKey }),
      )
    } catch (error) {
      console.warn(error)
      this.#fail('could not find group for basemaps.')
    }
    // Those that were given can be chosen all the same.
    this._finishStartup()
  }

  _handleOrluneBasemapsResponse(found: BasemapOptions[]): void {
    this.basemaps.unshift(
      ...found.map((options) => new Basemap({ ...options, id: this._getUniqueId() }, this)),
    )
  }

  _finishStartup(): void {
    if (this.destroyed) return
    this.loaded = true
    if (this.#hasDisplay)
      this.domNode.replaceChildren(...this.basemaps.map((basemap) => this.#nodeOf(basemap)))
    this.markSelected(this.#selected)
    this.emit('load', {})
  }

  #nodeOf(basemap: Basemap): HTMLElement {
    const node = toElement(`
      <div class="corvaneBasemapGalleryNode">
        <a href="#"><img class="corvaneBasemapGalleryThumbnail" draggable="false"></a>
        <div class="corvaneBasemapGalleryLabelContainer" aria-hidden="true"><span></span></div>
      </div>`)
    const { title, thumbnailUrl } = basemap
    node.id = nodeId(basemap)
    const image = node.querySelector('img')!
    Object.assign(image, { src: thumbnailUrl || transparent, alt: title, title })
    image.addEventListener('error', () => (image.src = transparent), { once: true })
    node.querySelector('span')!.textContent = title
    node.addEventListener('click', (event) => {
      event.preventDefault()
      void this.select(basemap.id)
    })
    return node
  }

  async _checkVTLSupport(): Promise<boolean> {
    return isKnown('VectorTileLayer')
  }

  // The switch

  /** Asks the services of a base map what they are, and switches. False when the map stays as it is. */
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
      if (isWanted()) this.onError(`${basemap.declaredClass}: could not access basemap item.`)
      return false
    }
    if (!isWanted() || !this.#accepts(layers)) return false
    // All is at hand before the first layer leaves.
    const made = await this.#make(layers.filter(({ isReference }) => !isReference))
    if (!isWanted() || !made.length) return false
    await this.#goWhereItIs(asked)
    if (!isWanted() || this.destroyed || this.map.destroyed) return false
    this._switchBasemapLayers(made)
    await this._updateReferenceLayer(layers, isWanted)
    return true
  }

  async _getServiceInfo(layer: BasemapLayer): Promise<void> {
    layer.serviceInfoResponse ??= await request({
      url: layer.url!,
      content: { f: 'json' },
      callbackParamName: 'callback',
    })
  }

  /** A map that is far away from all that the base map shows goes there. */
  async #goWhereItIs(layers: BasemapLayer[]): Promise<void> {
    const { map } = this
    const extents = layers.flatMap(({ serviceInfoResponse: info }) => {
      const json = info?.fullExtent ?? info?.extent
      return json ? [new ExtentClass(json)] : []
    })
    if (!extents.length || !map.extent) return
    const reference = map.spatialReference
    const known = whenKnown(
      extents.map((extent) => extent.spatialReference),
      () =>
        extents.map((extent) => inReference(extent, reference)).reduce((all, extent) => all.union(extent)),
    )
    // Who can't say where its data lie moves no map.
    const whole = await Promise.resolve(known).catch(() => null)
    if (whole && this._getIntersectionPercent(whole, map.extent) < 5) await map.setExtent(whole, true)
  }

  /** How much of the second extent the first one covers. */
  _getIntersectionPercent(extent: Extent, view: Extent): number {
    const area = (part: Extent | null) => (part ? part.getWidth() * part.getHeight() : 0)
    const covered = view.normalize().map((part) => area(extent.intersection(part)))
    return (100 * covered.reduce((sum, part) => sum + part, 0)) / area(view)
  }

  #takesTiles(): boolean {
    return !this.map.layerIds.length || this.map.getNumLevels() > 0
  }

  #accepts(layers: BasemapLayer[]): boolean {
    const [first] = layers
    if (layers.some(({ type }) => type === 'VectorTileLayer') && !this.#supportsVectorTiles) {
      this.#fail(
        'Unable to switch basemap because layer type is not supported by your current browser version.',
      )
      return false
    }
    if (first && isTiled(first) && !this.#takesTiles()) {
      this.#refuseTiles()
      return false
    }
    return true
  }

  #refuseTiles(): void {
    this.#fail(
      'Unable to switch basemap because new basemap is a tiled service and cannot be loaded as a dynamic layer.',
    )
  }

  async #make(records: BasemapLayer[]): Promise<Layer[]> {
    const { bingMapsKey } = this
    const takesTiles = this.#takesTiles()
    const layers = await Promise.all(
      records.map(async (record) => {
        if (record.type?.includes('BingMaps') && !bingMapsKey) {
          this.#fail('Invalid Bing Maps key.')
          return null
        }
        if (isTiled(record) && record.type !== 'VectorTileLayer' && !takesTiles) {
          this.#refuseTiles()
          return null
        }
        return makeLayer(record, { bingMapsKey, takesTiles })
      }),
    )
    return layers.filter((layer) => layer !== null)
  }

  _switchBasemapLayers(layers: Layer[]): void {
    const { map } = this
    holdPicture(map, this.#layersOf('basemap'))
    this._removeBasemapLayers()
    for (const [index, layer] of layers.entries()) {
      this.#mark(layer, 'basemap')
      map.addLayer(layer, index)
    }
    this.isSelecting = false
    this.onSelectionChange()
  }

  _removeBasemapLayers(): void {
    for (const layer of this.#layersOf('basemap')) this.map.removeLayer(layer)
  }

  /** What lies above all other layers for the old base map goes; the new one's comes, each when it is read. */
  async _updateReferenceLayer(layers: BasemapLayer[], isWanted: () => boolean): Promise<void> {
    const { map, bingMapsKey } = this
    for (const layer of this.#layersOf('reference')) map.removeLayer(layer)
    for (const record of layers.filter(({ isReference }) => isReference)) {
      try {
        if (!record.type) await this._getServiceInfo(record)
        const layer = await makeLayer(record, { bingMapsKey, takesTiles: true })
        if (!isWanted() || map.destroyed) return
        if (!layer) continue
        this.#mark(layer, 'reference')
        map.addLayer(layer)
      } catch (error) {
        console.error('A reference layer of the base map is missing.', error)
      }
    }
  }

  #layersOf(part: 'basemap' | 'reference'): Layer[] {
    const { map } = this
    return [...map.layerIds, ...map.graphicsLayerIds]
      .map((id) => map.getLayer(id)!)
      .filter((layer) => layer._basemapGalleryLayerType === part)
  }

  #mark(layer: Layer | undefined, part: 'basemap' | 'reference'): void {
    if (layer) layer._basemapGalleryLayerType = part
  }

  #fail(message: string): void {
    this.onError(`${this.declaredClass}: ${message}`)
  }
}

const nodeId = ({ id }: Basemap) => `galleryNode_${id}`

/** Kinds that are made of tiles alone. */
function isTiled({ type = '' }: BasemapLayer): boolean {
  return /^(OpenStreetMap|WebTiledLayer|VectorTileLayer)$/.test(type) || type.includes('BingMaps')
}

function sharingUrlOf(portalUrl?: string): string {
  const url = portalUrl ? `${portalUrl.replace(/\/+$/, '')}/sharing/rest` : kernel._orluneUrl
  return url.includes('://') ? secure(url) : `${location.protocol}//${url.replace(/^\/+/, '')}`
}

/** A secure page can't ask anything over plain http. */
function secure(url: string): string {
  return location.protocol === 'https:' ? url.replace(/^http:/i, 'https:') : url
}
