import type Layer from 'corvane/layers/layer'
import type CorvaneMap from 'corvane/map'
import { appendPath, isSameUrl } from 'corvane/urlUtils'
import Evented from 'toolkit/Evented'
import type Handle from 'toolkit/Handle'
import topic from 'toolkit/topic'
import findLayersOnMap, { namesOf } from '../findLayersOnMap'
import type LayerInfo from './LayerInfo'
import LayerInfoFactory from './LayerInfoFactory'
import type LayerInfoForMapService from './LayerInfoForMapService'
import { titleOf } from './LayerInfoWithLayers'
import models from './models'
import type { LayerOptions, OperLayer } from './records'

interface WebMapData {
  operationalLayers?: OperLayer[]
  tables?: OperLayer[]
  baseMap?: { baseMapLayers?: { id?: string }[] }
}

/** How configurations, links, and other tools refer to a layer. */
export interface LayerReference {
  id?: string | null
  title?: string | null
  /** The URL of the layer, or that of its service if there is a `layerId`. */
  url?: string | null
  layerId?: number | string
}

export interface LayerInfosEvents {
  /** The info of the top-level layer, and that of the layer itself. Null for layers that the model doesn't list. */
  layerInfosChanged: [
    layerInfo: LayerInfo | null,
    changeType: 'added' | 'removed',
    layerInfoSelf: LayerInfo | null,
  ]
  tableInfosChanged: [tableInfos: LayerInfo[], changeType: 'added']
  layerInfosIsVisibleChanged: [changedLayerInfos: LayerInfo[]]
  layerInfosIsShowInMapChanged: [changedLayerInfos: LayerInfo[]]
  updated: []
}

const graphicsClass = 'corvane.layers.GraphicsLayer'

/** The application's model of a map's layers and tables, from top to bottom. */
export default class LayerInfos extends Evented<LayerInfosEvents> {
  _layerInfos: LayerInfo[] = []
  _finalLayerInfos: LayerInfo[] = []
  _finalTableInfos: LayerInfo[] = []
  _removedLayerInfoIdsFromFeatureCollection: string[] = []
  #data: WebMapData
  #handles: Handle[] = []
  #isWatching = false
  /** Set while the layers of a collection are added to the map, because its info doesn't exist yet. */
  #isAdding = false
  /** Map services whose tables have been requested. */
  #requestedTables = new Set<string>()
  /** The restored state, which also applies to layers that are added later. */
  #restoredOptions: LayerOptions | null = null

  static getInstance(map: CorvaneMap, itemInfo: unknown): Promise<LayerInfos> {
    let model = models.get(map)
    if (!model) {
      model = LayerInfoFactory.getInstance(map)
        .init()
        .then(() => new LayerInfos(map, itemInfo))
      models.set(map, model)
      // Let the next call try again.
      model.catch(() => models.delete(map))
    }
    return model
  }

  constructor(
    readonly map: CorvaneMap,
    itemInfo: unknown,
  ) {
    super()
    this.#data = (itemInfo as { itemData?: WebMapData } | undefined)?.itemData ?? {}
    this.updateOrder()
    this.addTables((this.#data.tables ?? []).map(createTableRecord))
    if (!map.destroyed) this.watchMap()
  }

  private createInfo(record: OperLayer): LayerInfo | null {
    try {
      const info = LayerInfoFactory.getInstance(this.map).create(record)
      info.init()
      return info
    } catch (error) {
      console.warn((error as Error).message)
      return null
    }
  }

  /** Creates the infos of the web map's layers that have loaded by now. Some services respond late. */
  private addWebMapInfos(): void {
    const existingIds = new Set(this._layerInfos.map(({ id }) => id))
    for (const operLayer of this._operLayers) {
      if (existingIds.has(operLayer.id ?? ' ') || !this.isOnMap(operLayer)) continue
      const layerObject = operLayer.layerObject ?? this.map.getLayer(operLayer.id ?? '')
      const info = this.createInfo({ ...operLayer, layerObject })
      if (!info) continue
      if (this.#restoredOptions) info.applyOptions(this.#restoredOptions)
      this._layerInfos.push(info)
      if (operLayer.featureCollection) this.unwrapSingleLayer(info)
    }
  }

  private isOnMap({ id = '', layerObject, featureCollection }: OperLayer): boolean {
    const layers = featureCollection ? (featureCollection.layers ?? []) : [{ id, layerObject }]
    const loaded = layers.map((layer) => !!this.map.getLayer(layer.layerObject?.id ?? layer.id ?? '')?.loaded)
    // If a collection loads late, its layers are added one by one. Wait for all of them.
    return loaded.some(Boolean) && (!this.#isWatching || loaded.every(Boolean))
  }

  /** A collection with one layer is listed as that layer, with the collection's title. */
  private unwrapSingleLayer(info: LayerInfo): void {
    const [only, ...more] = info.newSubLayers
    if (!only || more.length) return
    ;(only.layerObject as Layer).title = info.title
    info.removeSubLayerById(only.id)
    this._removedLayerInfoIdsFromFeatureCollection.push(only.id)
  }

  /** Lists the top-level infos in the map's drawing order. */
  private updateOrder(): void {
    this.addWebMapInfos()
    const oldInfos = this._finalLayerInfos
    this._finalLayerInfos = []
    for (const info of this._layerInfos) {
      info._onMapLayersChanged()
      info._addedFlag = false
    }
    for (const [ids, isGraphic] of [
      [this.map.graphicsLayerIds, true],
      [this.map.layerIds, false],
    ] as const) {
      for (const id of [...ids].reverse()) if (!this.isBasemap(id)) this.addLayerInfo(id, isGraphic, oldInfos)
    }
    for (const info of oldInfos) {
      if (!this._finalLayerInfos.includes(info) && !this._layerInfos.includes(info)) info.destroyLayerInfo()
    }
    this.markEnds()
  }

  private addLayerInfo(id: string, isGraphic: boolean, oldInfos: LayerInfo[]): void {
    const info = this._layerInfos.find((entry) => containsLayer(entry, id))
    if (info) {
      if (info._addedFlag || info.isGraphicLayer() !== isGraphic) return
      info._addedFlag = true
      this._finalLayerInfos.push(info)
      return
    }
    const layer = this.map.getLayer(id)
    if (!layer?.loaded || layer.declaredClass === graphicsClass || id === 'labels') return
    const existing = oldInfos.find((entry) => entry.layerObject === layer)
    const layerInfo =
      existing ?? this.createInfo({ layerObject: layer, title: titleOf(layer), id: id || ' ' })
    if (!layerInfo) return
    this._finalLayerInfos.push(layerInfo)
    if (layer.kind === 'mapService') void this.requestTables(layerInfo as LayerInfoForMapService)
  }

  private async requestTables(info: LayerInfoForMapService): Promise<void> {
    if (this.#requestedTables.has(info.id)) return
    this.#requestedTables.add(info.id)
    try {
      const { tables = [] } = await info._getLayerDefinition()
      const records = tables.map(({ id, name }) => ({
        url: `${info.getUrl()}/${id}`,
        id: `${info.id}_${id}`,
        title: name || ' ',
      }))
      this.announceTables(this.addTables(records))
    } catch {
      // The service can't be read now. The next change of layers tries again.
      this.#requestedTables.delete(info.id)
    }
  }

  /** Lists a table that a widget has found or created. It has a `url` or `featureCollectionData`. */
  addTable(table: OperLayer): void {
    const id = table.id ?? this.uniqueId(table.title)
    this.announceTables(this.addTables([{ ...table, id, title: table.title || id }]))
  }

  private announceTables(added: LayerInfo[]): void {
    if (added.length) this.emit('tableInfosChanged', added, 'added')
  }

  private addTables(records: OperLayer[]): LayerInfo[] {
    const existingIds = new Set(this._finalTableInfos.map((info) => info.id))
    const added = records.flatMap((record) => {
      if (existingIds.has(record.id ?? '')) return []
      const { url, featureCollectionData } = record
      const layerObject = { url, featureCollectionData, type: 'Table', empty: true as const }
      const info = this.createInfo({
        ...record,
        layerObject: record.layerObject ?? layerObject,
        selfType: 'table',
      })
      return info ? [info] : []
    })
    this._finalTableInfos.push(...added)
    return added
  }

  /** Marks the first and last of the graphics layers, and of all other layers. */
  private markEnds(): void {
    const list = this._finalLayerInfos
    for (const info of list) info.isFirst = info.isLast = false
    if (!list.length) return
    list[0]!.isFirst = true
    list.at(-1)!.isLast = true
    const firstOtherIndex = list.findIndex((info) => !info.isGraphicLayer())
    if (firstOtherIndex < 0) return
    list[firstOtherIndex]!.isFirst = true
    if (firstOtherIndex > 0) list[firstOtherIndex - 1]!.isLast = true
  }

  private isBasemap(id: string): boolean {
    return this.getBasemapLayers().some((entry) => entry.id === id)
  }

  /** The layers of the current basemap: the web map's own, or the one that the user selected instead. */
  getBasemapLayers(): { id: string }[] {
    const webMapIds = (this.#data.baseMap?.baseMapLayers ?? []).map(({ id }) => id)
    return this.map.layers
      .filter(({ id, _basemapGalleryLayerType: galleryType }) => webMapIds.includes(id) || galleryType)
      .map(({ id }) => ({ id }))
  }

  private watchMap(): void {
    this.#isWatching = true
    const createHandler = (changeType: 'added' | 'removed') => (event: { layer?: Layer; error?: Error }) =>
      this.onLayerChange(event.layer, changeType, event.error)
    this.#handles.push(
      this.map.on('layer-add-result', createHandler('added')),
      this.map.on('layer-remove', createHandler('removed')),
      this.map.on('before-unload', () => this.destroy()),
      topic.subscribe('layerInfos/layerInfo/visibleChanged', (changedLayerInfos: LayerInfo[]) =>
        this.emit('layerInfosIsVisibleChanged', changedLayerInfos),
      ),
      topic.subscribe('layerInfos/layerInfo/isShowInMapChanged', (changedLayerInfos: LayerInfo[]) =>
        this.emit('layerInfosIsShowInMapChanged', changedLayerInfos),
      ),
    )
  }

  private onLayerChange(layer: Layer | undefined, changeType: 'added' | 'removed', error?: Error): void {
    if (this.#isAdding || error || !layer || layer._basemapGalleryLayerType) return
    // To users, a separate graphics layer isn't a layer, but one in a collection is.
    if (layer.declaredClass === graphicsClass && !this.getLayerInfoByTopLayerId(layer.id)) return
    if (changeType === 'added') this.update()
    const layerInfo = this.getLayerInfoByTopLayerId(layer.id)
    const layerInfoSelf = this.getLayerInfoById(layer.id)
    if (changeType === 'removed') this.update()
    this.emit('layerInfosChanged', layerInfo, changeType, layerInfoSelf)
  }

  private destroy(): void {
    for (const handle of this.#handles.splice(0)) handle.remove()
    const all = [...this._layerInfos, ...this._finalLayerInfos, ...this._finalTableInfos]
    for (const info of new Set(all)) info.destroyLayerInfo()
    models.delete(this.map)
  }

  /** The web map's records of its operational layers, from bottom to top. */
  get _operLayers(): OperLayer[] {
    return this.#data.operationalLayers ?? []
  }

  getLayerInfoArray(): LayerInfo[] {
    return this._finalLayerInfos
  }

  getTableInfoArray(): LayerInfo[] {
    return this._finalTableInfos
  }

  getMapNotesLayerInfoArray(): LayerInfo[] {
    return this._finalLayerInfos.filter((info) => info.isMapNotesLayerInfo())
  }

  getLayerInfoById(id: string): LayerInfo | null {
    for (const info of this._finalLayerInfos) {
      const found = info.findLayerInfoById(id)
      if (found) return found
    }
    return null
  }

  /** The topmost layer that matches a reference. */
  find(reference: LayerReference): LayerInfo | null {
    return this.findAll(reference)[0] ?? null
  }

  /**
   * All layers and sublayers that match a reference, from top to bottom. The URL is tried first, then the other
   * properties in the order given, until one of them matches. Letter case counts only if there is an exact match. If
   * the web map has a layer with this ID, but its service doesn't respond, no layer is returned for its title.
   */
  findAll({ url, layerId, ...names }: LayerReference): LayerInfo[] {
    const all = this._finalLayerInfos.flatMap((info) => info.subtree)
    const layerUrl = url && layerId !== undefined && layerId !== '' ? appendPath(url, layerId) : url
    if (layerUrl) {
      const matches = all.filter((info) => isSameUrl(info.getUrl(), layerUrl))
      if (matches.length) return matches
    }
    for (const [key, value] of Object.entries(names) as ['id' | 'title', string?][]) {
      if (!value) continue
      const target = key === 'id' ? this.listedIdOf(value) : value
      const exact = all.filter((info) => info[key] === target)
      const found = exact.length ? exact : all.filter((info) => isSameText(info[key], target))
      if (found.length) return found
      if (key === 'id' && this._operLayers.some(({ id }) => id === value)) return []
    }
    return []
  }

  /**
   * The layer on the map with the URL that a tool queries. If there are several, the one with the given title, if any.
   */
  findAt(url?: string, title?: string): LayerInfo | undefined {
    const matches = this.findAll({ url })
    return matches.length > 1 ? matches.find((info) => info.title === title) : matches[0]
  }

  /**
   * Finds the layer or table for each stored reference, even if it was stored with another map. The result is null if
   * the layer's service doesn't respond, and undefined if there is no such layer.
   */
  findAllStored(references: LayerReference[]): (LayerInfo | null | undefined)[] {
    const all = [...this._finalLayerInfos.flatMap((info) => info.subtree), ...this._finalTableInfos]
    const stored = references.map(({ url, layerId, id, title }) => ({
      id: id && this.listedIdOf(id),
      title,
      url: url && layerId !== undefined && layerId !== '' ? appendPath(url, layerId) : url,
    }))
    return findLayersOnMap(stored, all, namesOf, this.map)
  }

  /** Like `findAllStored`, but for a single reference. */
  findStored(reference: LayerReference): LayerInfo | null | undefined {
    return this.findAllStored([reference])[0]
  }

  /** For a collection with only one layer, returns the ID of that layer, because it is listed instead. */
  private listedIdOf(id: string): string {
    const collection = this._layerInfos.find((info) => info.id === id)?.originOperLayer.featureCollection
    const [only, ...more] = collection?.layers ?? []
    return (!more.length && (only?.layerObject?.id ?? only?.id)) || id
  }

  getLayerInfoByTopLayerId(id: string): LayerInfo | null {
    return this._finalLayerInfos.find((info) => containsLayer(info, id)) ?? null
  }

  traversal(callback: (layerInfo: LayerInfo) => unknown): boolean {
    return this._finalLayerInfos.some((info) => info.traversal(callback))
  }

  traversalLayerInfosOfWebmap(callback: (layerInfo: LayerInfo) => unknown): boolean {
    return this._finalLayerInfos.some((info) => !info._extraOfWebmapLayerInfo && info.traversal(callback))
  }

  moveUpLayer(id: string): string | null {
    const index = this._finalLayerInfos.findIndex((info) => info.id === id)
    if (index <= 0) return null
    const [previous, info] = this._finalLayerInfos.slice(index - 1, index + 1) as [LayerInfo, LayerInfo]
    if (previous.isGraphicLayer() !== info.isGraphicLayer()) return null
    // Move it above all layers of the previous entry, which may have several.
    const [position] = previous.obtainLayerIndexesInMap()
    if (position) info.moveRightOfIndex(position.index)
    this.swap(index - 1)
    return previous.id
  }

  moveDownLayer(id: string): string | null {
    const index = this._finalLayerInfos.findIndex((info) => info.id === id)
    if (index < 0 || index >= this._finalLayerInfos.length - 1) return null
    const [info, next] = this._finalLayerInfos.slice(index, index + 2) as [LayerInfo, LayerInfo]
    if (next.isGraphicLayer() !== info.isGraphicLayer()) return null
    const position = next.obtainLayerIndexesInMap().at(-1)
    if (position) info.moveLeftOfIndex(position.index)
    this.swap(index)
    return next.id
  }

  private swap(index: number): void {
    const [first, second] = this._finalLayerInfos.slice(index, index + 2) as [LayerInfo, LayerInfo]
    this._finalLayerInfos.splice(index, 2, second, first)
    this.markEnds()
  }

  /** Adds layers that a widget has created to the map, and lists them as one. */
  addFeatureCollection(layers: Layer[], title?: string): void {
    const id = this.uniqueId(title)
    const entries = layers.map((layer, index) => {
      layer.id = `${id}_${index}`
      return { id: layer.id, layerObject: layer }
    })
    this.#isAdding = true
    this.map.addLayers(layers)
    this.#isAdding = false
    const info = this.createInfo({ featureCollection: { layers: entries }, title: title ?? id, id })
    if (!info) return
    info._extraOfWebmapLayerInfo = true
    this._layerInfos.push(info)
    this.update()
    for (const { id } of entries) this.emit('layerInfosChanged', info, 'added', info.findLayerInfoById(id))
    this.emit('updated')
  }

  private uniqueId(title = 'layers'): string {
    const base = title.replace(/[^\p{L}\p{N}_-]+/gu, '_') || 'layers'
    const infos = [...this._finalLayerInfos, ...this._layerInfos, ...this._finalTableInfos]
    const usedIds = new Set(infos.map((info) => info.id))
    let id = base
    for (let count = 1; usedIds.has(id); count++) id = `${base}_${count}`
    return id
  }

  update(): void {
    this.updateOrder()
  }

  /** Restores a saved visibility of layers. Without one, nothing changes. */
  restoreState({ layerOptions }: { layerOptions?: LayerOptions | null }): void {
    if (!layerOptions) return
    this.#restoredOptions = layerOptions
    for (const info of this._finalLayerInfos) info.applyOptions(layerOptions)
  }
}

/** Whether a layer of the map belongs to an info or to one below it. */
function containsLayer(info: LayerInfo, layerId: string): boolean {
  return info.traversal((member) => member.layerObject.id === layerId)
}

function isSameText(a: string | undefined, b: string): boolean {
  return a?.toLowerCase() === b.toLowerCase()
}

function createTableRecord(table: OperLayer): OperLayer {
  return { ...table, title: table.title || table.id, options: { outFields: ['*'], ...table.options } }
}
