import type Extent from 'corvane/geometry/Extent'
import type InfoTemplate from 'corvane/InfoTemplate'
import type FeatureLayer from 'corvane/layers/FeatureLayer'
import type Layer from 'corvane/layers/layer'
import withLayerFieldNames from 'corvane/layers/withLayerFieldNames'
import type CorvaneMap from 'corvane/map'
import { isSameUrl } from 'corvane/urlUtils'
import type Handle from 'toolkit/Handle'
import topic from 'toolkit/topic'
import '../css/legend.css'
import type LayerInfos from './LayerInfos'
import models from './models'
import { type LayerDescription, popupTemplateOf } from './popups'
import {
  isPlaceholder,
  type LayerInfoOptions,
  type LayerObject,
  type LayerOption,
  type LayerOptions,
  type OperLayer,
  type PopupControl,
  type SupportTableInfo,
} from './records'

/** One entry of the layer model: a layer of the map, a sublayer in one, or a table. */
export default abstract class LayerInfo {
  originOperLayer: OperLayer
  layerObject: LayerObject
  map: CorvaneMap
  title?: string
  id: string
  parentLayerInfo: LayerInfo | null
  nls = kestoNls.layerInfosMenu
  newSubLayers: LayerInfo[] = []
  /** Whether its own check box is selected. The layer is drawn only if those above it are selected, too. */
  _visible = false
  _layerOption: LayerOption | null
  controlPopupInfo: PopupControl = {}
  isTable = false
  noLegend = false
  isFirst = false
  isLast = false
  _addedFlag = false
  _extraOfWebmapLayerInfo = false
  protected _eventHandles: Handle[] = []
  #create: LayerInfoOptions['create']

  constructor(operLayer: OperLayer, map: CorvaneMap, { layerOptions, create }: LayerInfoOptions = {}) {
    this.#create = create
    this.originOperLayer = operLayer
    this.layerObject = operLayer.layerObject ?? { empty: true }
    this.map = map
    this.title = operLayer.title
    this.id = operLayer.id ?? ' '
    this.parentLayerInfo = operLayer.parentLayerInfo ?? null
    this._layerOption = layerOptions?.[this.id] ?? null
  }

  /** The actual layer, or undefined if there is only a placeholder. */
  protected get layer(): Layer | undefined {
    return isPlaceholder(this.layerObject) ? undefined : this.layerObject
  }

  init(): void {
    this.newSubLayers = this.obtainNewSubLayers()
    this._resetLayerObjectVisiblityBeforeInit()
    this.initVisible()
    this._initControlPopup()
    this._bindEvent()
  }

  obtainNewSubLayers(): LayerInfo[] {
    return []
  }

  /** Creates and initializes the info of a sublayer. */
  protected makeChild(operLayer: OperLayer): LayerInfo {
    const child = this.#create!({ ...operLayer, parentLayerInfo: this })
    child.init()
    return child
  }

  getSubLayers(): LayerInfo[] {
    return this.newSubLayers
  }

  isLeaf(): boolean {
    return !this.newSubLayers.length
  }

  isRootLayer(): boolean {
    return !this.parentLayerInfo
  }

  /** Visits this info and all below it. Stops if the callback returns true. */
  traversal(callback: (layerInfo: LayerInfo) => unknown): boolean {
    return callback(this) === true || this.newSubLayers.some((child) => child.traversal(callback))
  }

  /** This info and all below it. */
  get subtree(): LayerInfo[] {
    const all: LayerInfo[] = []
    this.traversal((info) => {
      all.push(info)
    })
    return all
  }

  findLayerInfoById(id: string): LayerInfo | null {
    return this.subtree.find((info) => info.id === id) ?? null
  }

  removeSubLayerById(id: string): void {
    const index = this.newSubLayers.findIndex((child) => child.id === id)
    if (index >= 0) this.newSubLayers.splice(index, 1)[0]!.destroyLayerInfo()
  }

  destroyLayerInfo(): void {
    for (const handle of this._eventHandles.splice(0)) handle.remove()
    for (const child of this.newSubLayers) child.destroyLayerInfo()
  }

  async getLayerObject(): Promise<LayerObject | null> {
    return this.layer ? whenLoaded(this.layer) : null
  }

  async getLayerType(): Promise<string | null> {
    const { declaredClass } = this.layerObject
    return declaredClass?.split('.').at(-1) ?? null
  }

  /** The URL of its layer, or of the whole service if the info represents that. */
  getUrl(): string | undefined {
    return this.layerObject.url ?? this.originOperLayer.url
  }

  isGraphicLayer(): boolean {
    return !!this.layer && this.map.graphicsLayerIds.includes(this.layer.id)
  }

  isMapNotesLayerInfo(): boolean {
    return false
  }

  obtainLayerIndexesInMap(): { index: number }[] {
    return this._obtainLayerIndexesInMap().sort((a, b) => b.index - a.index)
  }

  _obtainLayerIndexesInMap(): { index: number }[] {
    const index = this.layer ? this.indexOf(this.layer) : -1
    return index >= 0 ? [{ index }] : []
  }

  protected indexOf({ id }: Layer): number {
    const graphicsIndex = this.map.graphicsLayerIds.indexOf(id)
    return graphicsIndex >= 0 ? graphicsIndex : this.map.layerIds.indexOf(id)
  }

  moveLeftOfIndex(index: number): void {
    if (this.layer) this.map.reorderLayer(this.layer, index)
  }

  moveRightOfIndex(index: number): void {
    if (this.layer) this.map.reorderLayer(this.layer, index)
  }

  isVisible(): boolean {
    return this._visible
  }

  /** Shows or hides the layer, as a click on its check box does. */
  setTopLayerVisible(visible: boolean): void {
    this._setTopLayerVisible(visible)
    this.announce([this])
  }

  protected announce(changed: LayerInfo[]): void {
    topic.publish('layerInfos/layerInfo/visibleChanged', changed)
    topic.publish('layerInfos/layerInfo/isShowInMapChanged', [
      ...new Set(changed.flatMap((info) => info.subtree)),
    ])
  }

  isShowInMap(): boolean {
    return this.isVisible() && (this.parentLayerInfo?.isShowInMap() ?? true)
  }

  /** The layer's extent in the map's coordinate system, as an array with one element. */
  async getExtent(): Promise<Extent[] | null | undefined> {
    const layer = await this.getLayerObject()
    const extent = layer && !isPlaceholder(layer) ? (layer.fullExtent ?? layer.initialExtent) : null
    return extent ? this.projectExtent(extent) : null
  }

  protected async projectExtent(extent: Extent): Promise<Extent[]> {
    // Load this on demand, because projections aren't needed at the start.
    const { extentOnMap } = await import('./projecting')
    return extentOnMap(extent, this)
  }

  getOpacity(): number | undefined {
    return this.layer?.opacity
  }

  setOpacity(opacity: number): void {
    this.layer?.setOpacity(opacity)
  }

  createLegendsNode(): HTMLElement {
    const node = document.createElement('div')
    node.className = 'legends-div'
    const image = Object.assign(new Image(), {
      src: 'kesto/images/loading2.gif',
      alt: '',
      className: 'legends-loading-img',
    })
    node.append(image)
    return node
  }

  /** If this fails, drawing the legend again sends a new request. */
  drawLegends(node: HTMLElement, _portalUrl?: string): void {
    node.classList.remove('legends-failed')
    this._initLegendsNode(node).catch((error) => {
      console.error(error)
      node.classList.add('legends-failed')
    })
  }

  async _initLegendsNode(node: HTMLElement): Promise<void> {
    const [layer, { default: createRendererRows }] = await Promise.all([
      this.getLayerObject(),
      import('corvane/controls/legend/createRendererRows'),
    ])
    const options = { opacity: 1, scale: this.map.getScale(), level: this.map.getLevel() }
    node.replaceChildren(
      ...(layer && !isPlaceholder(layer) ? createRendererRows(layer as FeatureLayer, options) : []),
    )
  }

  getShowLegendOfWebmap(): boolean {
    return this._getShowLegendOfWebmap()
  }

  _getShowLegendOfWebmap(): boolean {
    return this.originOperLayer.showLegend ?? true
  }

  /**
   * The web map's pop-up settings, with field names as the layer spells them. Tables and sublayers of map services only
   * have `fields` after their layer was requested.
   */
  getPopupInfo(): object | null {
    return withLayerFieldNames(this.popupInfoOfWebMap, (this.layer as FeatureLayer | undefined)?.fields)
  }

  protected get popupInfoOfWebMap(): object | null {
    return this.originOperLayer.popupInfo ?? null
  }

  /** The pop-up that a click shows, or null while pop-ups are turned off. */
  getInfoTemplate(): InfoTemplate | null {
    return (this.layer as FeatureLayer | undefined)?.infoTemplate ?? null
  }

  /** Like `getInfoTemplate`, but also while pop-ups are turned off. */
  async loadInfoTemplate(): Promise<InfoTemplate | null> {
    const existing = this.getInfoTemplate() ?? this.controlPopupInfo.infoTemplate
    if (existing) return existing
    const layer = (await this.getLayerObject()) as FeatureLayer | null
    const description = layer && this.getPopupFields(layer)
    if (!description?.fields) return null
    this.controlPopupInfo.infoTemplate = popupTemplateOf(description, this.title)
    return this.controlPopupInfo.infoTemplate
  }

  /** What a pop-up shows if it isn't configured. */
  protected getPopupFields(layer: LayerDescription): LayerDescription {
    return layer
  }

  _initControlPopup(): void {
    const template = (this.layer as FeatureLayer | undefined)?.infoTemplate ?? null
    this.controlPopupInfo = { enablePopup: !!template, infoTemplate: template }
  }

  enablePopup(): void {
    this.controlPopupInfo.enablePopup = true
    void this.loadInfoTemplate().then((template) => {
      if (this.controlPopupInfo.enablePopup && this.layer)
        (this.layer as FeatureLayer).infoTemplate = template
    })
  }

  disablePopup(): void {
    this.controlPopupInfo.enablePopup = false
    if (this.layer) (this.layer as FeatureLayer).infoTemplate = null
  }

  getFilterOfWebmap(): string | null {
    return this.originOperLayer.layerDefinition?.definitionExpression ?? null
  }

  /** The tables and layers on the map that the layer's relationships refer to. */
  async getRelatedTableInfoArray(): Promise<LayerInfo[]> {
    const layer = (await this.getLayerObject().catch(() => null)) as FeatureLayer | null
    const model = layer?.relationships?.length && (await models.get(this.map))
    if (!model) return []
    return findRelated(layer, [...model.getTableInfoArray(), ...this.getRelationCandidates(model)])
  }

  /** Layers that its relationships may refer to. */
  protected getRelationCandidates(model: LayerInfos): LayerInfo[] {
    return model.getLayerInfoArray().flatMap((info) => info.subtree)
  }

  async getSupportTableInfo(): Promise<SupportTableInfo> {
    const info: SupportTableInfo = { isSupportedLayer: false, isSupportQuery: false, layerType: null }
    try {
      const [type, layer] = await Promise.all([this.getLayerType(), this.getLayerObject()])
      // If the layer can't be read, its type is unknown.
      info.layerType = layer && type
      info.isSupportedLayer = this.isTable || !!this.layer?.hasRecords
      if (layer && !this.parentLayerInfo?.isMapNotesLayerInfo()) {
        // Layers whose features are in the page don't need a service for queries.
        const { url, isFile, capabilities = '' } = layer as FeatureLayer
        info.isSupportQuery = !url || isFile || capabilities.includes('Query')
      }
    } catch (error) {
      console.error(error)
    }
    return info
  }

  _afterSetInfoTemplates?(): void

  /** Called after layers were added to the map or removed from it. */
  _onMapLayersChanged(): void {}

  /** Restores a state that was saved earlier. */
  applyOptions(options: LayerOptions): void {
    for (const info of this.subtree) info._layerOption = options[info.id] ?? null
    for (const child of this.newSubLayers) child.applyOptions(options)
    this._resetLayerObjectVisiblityBeforeInit()
    this.initVisible()
  }

  abstract _resetLayerObjectVisiblityBeforeInit(): void
  abstract initVisible(): void
  abstract _setTopLayerVisible(visible: boolean): void

  /** Shows the layer if its own check box and all those above it are selected, and hides it otherwise. */
  setLayerVisiblefromTopLayer(): void {}

  /** Called after its own visibility has changed. */
  _onVisibilityChanged(): void {}

  _bindEvent(): void {}
}

/** Resolves with a layer once its description has loaded, or with null if it can't be read. */
export function whenLoaded<T extends Layer>(layer: T): Promise<T | null> {
  if (layer.loaded) return Promise.resolve(layer)
  if (layer.loadError) return Promise.resolve(null)
  return new Promise((resolve) => {
    const handles = [
      layer.on('load', () => finish(layer)),
      layer.on('error', () => finish(layer.loaded ? layer : null)),
    ]
    const finish = (result: T | null) => {
      for (const handle of handles) handle.remove()
      resolve(result)
    }
  })
}

/**
 * Finds the layers and tables that relationships refer to by their ID in the same service. Some may have the URL of the
 * map service, and others that of the feature service.
 */
function findRelated(
  layer: Pick<FeatureLayer, 'url' | 'relationships'>,
  candidates: LayerInfo[],
): LayerInfo[] {
  const toMapServiceUrl = (url?: string | null) => url?.replace(/\/FeatureServer(?=\/|$)/i, '/MapServer')
  const serviceUrl = toMapServiceUrl(layer.url)?.replace(/\/\d+\/?(\?.*)?$/, '')
  const urls = (layer.relationships ?? []).map(({ relatedTableId }) => `${serviceUrl}/${relatedTableId}`)
  return candidates.filter((info) => urls.some((url) => isSameUrl(url, toMapServiceUrl(info.getUrl()))))
}
