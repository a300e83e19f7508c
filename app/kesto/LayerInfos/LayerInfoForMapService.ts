import type { LayerDefinitionJSON } from 'corvane/layers/features/description'
import type OrluneDynamicMapServiceLayer from 'corvane/layers/OrluneDynamicMapServiceLayer'
import { readServiceLegend, type ServiceLegend } from 'corvane/layers/serviceLegend'
import type CorvaneMap from 'corvane/map'
import request from 'corvane/request'
import { cacheDescription } from 'corvane/tasks/normalizeRecords'
import { appendPath } from 'corvane/urlUtils'
import createGroupFinder from 'rules/layers/groups'
import { after } from 'toolkit/aspect'
import shareRequest from 'toolkit/shareRequest'
import LayerInfo from './LayerInfo'
import type { LayerInfoOptions, LayerOptions, OperLayer } from './records'

/** A sublayer as the service lists it. */
export interface SublayerDescription {
  id: number
  name: string
  parentLayerId: number
  subLayerIds: number[] | null
  defaultVisibility?: boolean
  minScale?: number
  maxScale?: number
}

/** A sublayer as `/layers` describes it. */
export type SublayerDefinition = LayerDefinitionJSON & { id: number; type: string }

interface ServiceDescription {
  tables?: { id: number; name: string }[]
}

/** Marks a list of visible sublayers that the model itself has set. */
const ownChangeMarker = [-1, -1, -1]

/** A dynamic or tiled map service with the tree of its sublayers. */
export default class LayerInfoForMapService extends LayerInfo {
  _jsapiLayerInfos: SublayerDescription[]
  /** By sublayer ID: 1 if its own check box is selected, and 0 if it isn't. */
  subLayerVisible: Record<string, number> = {}
  _layerOptions: LayerOptions | null
  #paths: Map<number, number[]>
  #loadDescription = shareRequest(() => this.read<ServiceDescription>())
  #loadDefinitions = shareRequest(async () => {
    const response = await this.read<{ layers?: SublayerDefinition[] } | null>('/layers')
    if (!response?.layers) throw new Error(`${this.getUrl()} does not describe its layers.`)
    for (const layer of response.layers) cacheDescription(appendPath(this.getUrl()!, layer.id), layer)
    return response.layers
  })

  constructor(operLayer: OperLayer, map: CorvaneMap, options: LayerInfoOptions = {}) {
    super(operLayer, map, options)
    this._layerOptions = options.layerOptions ?? null
    this._jsapiLayerInfos = (this.service.layerInfos ?? []) as SublayerDescription[]
    const getPathToRoot = createGroupFinder(this._jsapiLayerInfos)
    this.#paths = new Map(
      this._jsapiLayerInfos.map((info) => [info.id, getPathToRoot(info).map(({ id }) => id)]),
    )
    this.initSubLayerVisible()
    this.replaceVisibleGroups()
  }

  /**
   * Replaces groups in the service's list of visible sublayers with their selected layers. For a group, the service
   * would draw everything in it.
   */
  private replaceVisibleGroups(): void {
    if (!this.isDynamic || !this.service.visibleLayers.some((id) => this._isGroupLayerBySubId(id))) return
    this.service.setVisibleLayers(
      [...ownChangeMarker, ...this.leafIds.filter((id) => this.isDrawn(id))],
      true,
    )
  }

  private get leafIds(): number[] {
    return this._jsapiLayerInfos.map(({ id }) => id).filter((id) => !this._isGroupLayerBySubId(id))
  }

  /** The service's layer. Tiled services don't have all members of this type, so check `isDynamic` first. */
  get service(): OrluneDynamicMapServiceLayer {
    return this.layerObject as OrluneDynamicMapServiceLayer
  }

  get isDynamic(): boolean {
    return this.layerObject.declaredClass === 'corvane.layers.OrluneDynamicMapServiceLayer'
  }

  override obtainNewSubLayers(): LayerInfo[] {
    const kind = `mapservice_${this.isDynamic ? 'dynamic' : 'tiled'}`
    const records = new Map<number, OperLayer>()
    for (const { id, name } of this._jsapiLayerInfos) {
      records.set(id, {
        layerObject: { url: `${this.getUrl()}/${id}`, empty: true },
        title: name || ' ',
        id: `${this.id}_${id}`,
        selfType: this._isGroupLayerBySubId(id) ? `${kind}_group` : kind,
        mapService: { layerInfo: this, subId: id },
        subLayers: [],
      })
    }
    const topRecords: OperLayer[] = []
    for (const [id, [, parentId]] of this.#paths) {
      const siblings = parentId === undefined ? topRecords : records.get(parentId)?.subLayers
      siblings?.push(records.get(id)!)
    }
    return topRecords.map((record) => this.makeChild(record))
  }

  /** Sets the check boxes from the given IDs, or else from the web map, or else from the service's defaults. */
  initSubLayerVisible(visibleIds?: number[]): void {
    const checkedIds =
      visibleIds ??
      this.idsOfWebMap() ??
      this._jsapiLayerInfos.filter((info) => info.defaultVisibility).map((info) => info.id)
    for (const { id } of this._jsapiLayerInfos) this.subLayerVisible[id] = checkedIds.includes(id) ? 1 : 0
  }

  /**
   * Web maps list visible sublayers. They often leave out the groups, but a group can also represent everything in it.
   */
  private idsOfWebMap(): number[] | undefined {
    const listedIds = this.originOperLayer.visibleLayers?.map(Number)
    return listedIds?.flatMap((id) => {
      const branch = this.subtreeOf(id)
      const representsAll = !branch.some((memberId) => memberId !== id && listedIds.includes(memberId))
      return [...this.pathOf(id), ...(representsAll ? branch : [])]
    })
  }

  _getJsapiLayerInfoById(id: number): SublayerDescription | undefined {
    return this._jsapiLayerInfos.find((info) => info.id === id)
  }

  _isGroupLayerBySubId(id: number): boolean {
    return !!this._getJsapiLayerInfoById(id)?.subLayerIds?.length
  }

  /** The IDs of a sublayer and all groups above it. */
  private pathOf(id: number): number[] {
    return this.#paths.get(id) ?? []
  }

  /** The IDs of a group and everything in it. */
  private subtreeOf(id: number): number[] {
    return [...this.#paths].flatMap(([memberId, memberPath]) => (memberPath.includes(id) ? memberId : []))
  }

  /** Whether a sublayer is drawn: its own check box and all those above it have to be selected. */
  isDrawn(id: number): boolean {
    return this.pathOf(id).every((memberId) => this.subLayerVisible[memberId])
  }

  /** Changes what the service draws, but not the check boxes. */
  setSubLayerVisible(changes: Record<string, boolean>): void {
    if (!this.isDynamic) return
    const ids = new Set(this.service.visibleLayers.filter((id) => id !== -1))
    for (const [id, visible] of Object.entries(changes)) {
      if (visible) ids.add(Number(id))
      else ids.delete(Number(id))
    }
    this.service.setVisibleLayers([...ownChangeMarker, ...ids])
  }

  /** Makes the service draw these sublayers if their check boxes, and all those above them, are selected. */
  drawCheckedSublayers(leafIds: number[]): void {
    this.setSubLayerVisible(Object.fromEntries(leafIds.map((id) => [id, this.isDrawn(id)])))
  }

  override _resetLayerObjectVisiblityBeforeInit(): void {
    if (!this._layerOptions) return
    if (this._layerOption) this.service.setVisibility(this._layerOption.visible)
    if (!this.isDynamic) return
    const options = this._jsapiLayerInfos.map(({ id }) => ({
      id,
      option: this._layerOptions?.[`${this.id}_${id}`],
    }))
    if (!options.some(({ option }) => option)) return
    this.initSubLayerVisible(options.filter(({ option }) => option?.visible).map(({ id }) => id))
    this.updateCheckBoxes()
    this.drawCheckedSublayers(this.leafIds)
  }

  override applyOptions(options: LayerOptions): void {
    this._layerOptions = options
    this._layerOption = options[this.id] ?? null
    this._resetLayerObjectVisiblityBeforeInit()
    this.initVisible()
  }

  private updateCheckBoxes(): void {
    for (const info of this.subtree) if (info !== this) info.initVisible()
  }

  initVisible(): void {
    this._visible = this.service.visible
  }

  _setTopLayerVisible(visible: boolean): void {
    this._visible = visible
    this.service.setVisibility(visible)
  }

  override _initControlPopup(): void {
    this.copyInfoTemplates()
  }

  private copyInfoTemplates(): void {
    const { infoTemplates } = this.service
    this.controlPopupInfo.infoTemplates = infoTemplates ? { ...infoTemplates } : null
    ;(this.service as { _infoTemplates?: unknown })._infoTemplates = infoTemplates
      ? { ...infoTemplates }
      : null
  }

  override _bindEvent(): void {
    this._eventHandles.push(
      this.service.on('visibility-change', ({ visible }) => {
        if (visible === this._visible) return
        this._visible = visible
        this.announce([this])
      }),
      after(this.service, 'setInfoTemplates', () => {
        this.copyInfoTemplates()
        for (const info of this.subtree) info._afterSetInfoTemplates?.()
      }),
    )
    if (this.isDynamic)
      this._eventHandles.push(after(this.service, 'setVisibleLayers', () => this._onVisibleLayersChanged()))
  }

  /** If other code has set the list of visible sublayers, updates the check boxes, and replaces groups in the list. */
  _onVisibleLayersChanged(): void {
    const { visibleLayers } = this.service
    if (ownChangeMarker.every((value, index) => visibleLayers[index] === value)) {
      this.announce(this.subtree.filter((info) => info !== this))
      return
    }
    const checkedIds = new Set<number>()
    for (const id of visibleLayers) {
      if (!this._getJsapiLayerInfoById(id)) continue
      if (this._isGroupLayerBySubId(id)) for (const memberId of this.subtreeOf(id)) checkedIds.add(memberId)
      for (const memberId of this.pathOf(id)) checkedIds.add(memberId)
    }
    this.initSubLayerVisible([...checkedIds])
    this.updateCheckBoxes()
    this.service.setVisibleLayers([
      ...ownChangeMarker,
      ...[...checkedIds].filter((id) => !this._isGroupLayerBySubId(id)),
    ])
  }

  override async getExtent() {
    const extent = this.service.fullExtent ?? this.service.initialExtent
    return extent && this.projectExtent(extent)
  }

  private read<T>(path = '', content: object = {}): Promise<T> {
    return request<T>({ url: `${this.getUrl()}${path}`, content: { f: 'json', ...content } })
  }

  _getLayerDefinition(): Promise<ServiceDescription> {
    const { resourceInfo } = this.service
    return resourceInfo ? Promise.resolve(resourceInfo) : this.#loadDescription()
  }

  async _getSublayerDefinition(id: number): Promise<SublayerDefinition | null> {
    const definitions = await this.#loadDefinitions().catch((error) => {
      console.error(error.message || error)
      return []
    })
    return definitions.find((definition) => definition.id === id) ?? null
  }

  getLegendInfo(_portalUrl?: string): Promise<ServiceLegend[]> {
    return readServiceLegend(this.service)
  }

  _getSublayerShowLegendOfWebmap(id: number): boolean {
    const setting = this.originOperLayer.layers?.find((layer) => layer.id === id)?.showLegend
    return setting ?? this.originOperLayer.showLegend ?? true
  }
}
