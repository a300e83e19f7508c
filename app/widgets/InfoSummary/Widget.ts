import PopupTemplate from 'corvane/controls/PopupTemplate'
import type InfoTemplate from 'corvane/InfoTemplate'
import type { WebMapResponse } from 'corvane/orlune/utils'
import PopupBase from 'corvane/PopupBase'
import type { LiveAppConfig, Position } from 'kesto/AppConfig'
import BaseWidget from 'kesto/BaseWidget'
import LayerInfos from 'kesto/LayerInfos/LayerInfos'
import overlays from 'kesto/overlays'
import type Handle from 'toolkit/Handle'
import { handles } from 'toolkit/Handle'
import { sanitizeLabel } from 'toolkit/html'
import make from 'toolkit/make'
import showMarkup from 'toolkit/showMarkup'
import defaults from './config.json'
import type InfoSummaryConfig from './InfoSummaryConfig'
import type { LayerRecord } from './InfoSummaryConfig'
import ClusterLayer from './js/ClusterLayer'
import drawConfigured from './js/drawConfigured'
import type { Entry } from './js/Entry'
import FailureNote from './js/FailureNote'
import { findSources, type Source } from './js/findSource'
import LayerItem from './js/LayerItem'
import LayerVisibilityManager from './js/LayerVisibilityManager'
import LiveCounts from './js/LiveCounts'
import ThemeColorManager from './js/ThemeColorManager'
import type texts from './nls/strings.json'

/** Distinguishes the IDs of cluster layers from all others. */
const UNIQUE_APPEND_VAL_CL = '_infoSummaryClusters'

/** Lists layers, with a live count of the features that the map shows. */
export default class Widget extends BaseWidget<typeof texts> {
  static override baseClass = 'kesto-widget-InfoSummary'
  static override defaults = defaults

  declare config: InfoSummaryConfig
  /** The layers in the panel, in the order of the configuration. */
  layerList: Entry[] = []
  layerVisibilityManager: LayerVisibilityManager | null = null
  themeColorManager: ThemeColorManager | null = null

  private model: LayerInfos | null = null
  /** Undoes the widget's changes to the map when it closes. */
  private mapHandles: Handle | null = null
  /** The room on the page that the widget uses while it is open. */
  private reservedSpace: Handle | null = null
  private liveCounts: LiveCounts | null = null
  private note = this.own(new FailureNote(this.nls, this.attached('failuresNode')))

  private pageMain = this.attached('pageMain')

  override postCreate(): void {
    super.postCreate()
    this._updatePanelHeader()
    this.note.on('tryAgain', () => this.liveCounts?.refreshLayers())
    this.listen(window, 'resize', () => this.reservedSpace && this.setPosition(this.position))
    // After a phone is rotated, panels at the sides of the map move a moment later.
    const map = document.getElementById(kestoConfig.mapId)
    if (map) this.watchSize(() => this.reservedSpace && isNarrow() && this.placeBelowMap(), map)
    this.own({ remove: () => this._clearList() })
    this.own({
      remove: () => {
        this.state = 'closed'
        this.onClose()
      },
    })
  }

  override startup(): void {
    super.startup()
    void this.load(
      () => LayerInfos.getInstance(this.map, this.map.itemInfo),
      (model) => {
        this.model = model
        this._createPanelUI(this.config.layerInfos ?? [])
        // Some services respond late, and layers can be removed.
        this.own(model.on('layerInfosChanged', () => this.rebuildList(model)))
        this.own(model.on('layerInfosIsShowInMapChanged', () => this.updateStates()))
        if (this.state !== 'closed') this.applyToMap()
      },
      this.attached('pageContent'),
    )
  }

  override onOpen(): void {
    this.reserveSpace()
    if (this.model) this.applyToMap()
  }

  override onClose(): void {
    this.releaseMap()
    this.reservedSpace?.remove()
    this.reservedSpace = null
  }

  override onAppConfigChanged(appConfig: LiveAppConfig, reason: string): void {
    const [style] = appConfig.theme?.styles ?? []
    if (reason === 'styleChange' && style) this.themeColorManager?.setStyle(style)
  }

  // Position

  /** Places the panel at the trailing edge of the map, where the theme has room. On phones, it takes the lower half. */
  override setPosition(position: Position, container?: HTMLElement | string): void {
    const column = overlays.getWidgetPosition('column')
    // The style sheet limits the panel's height by this, so that it doesn't cover what is below it.
    this.domNode.style.setProperty('--space-below', `${column?.bottom || 0}px`)
    if (isNarrow()) this.placeBelowMap()
    else if (column) super.setPosition(column)
    else super.setPosition(position, container)
    if (this.reservedSpace) this.reserveSpace()
  }

  private placeBelowMap(): void {
    super.setPosition({ ...overlays.belowMap, height: '50%' })
  }

  private reserveSpace(): void {
    const { reservedSpace } = this
    // Reset this first: the map's new size calls `setPosition` again before this method has finished.
    this.reservedSpace = null
    reservedSpace?.remove()
    if (isNarrow()) {
      const bottomSpace = overlays.reserveBottom(() => this.appConfig.map.position?.bottom)
      bottomSpace.setHeight(Math.round(window.innerHeight / 2))
      this.reservedSpace = bottomSpace
    } else this.reservedSpace = overlays.registerCover(this.domNode)
  }

  // Content

  _updatePanelHeader(): void {
    const { displayPanelIcon, mainPanelIcon, mainPanelText } = this.config
    this.attached('pageHeader').className = displayPanelIcon ? 'pageHeader' : 'pageHeaderNoIcon'
    this.attached('pageBody').className = displayPanelIcon ? 'pageBody' : 'pageBodyNoIcon'
    showMarkup(this.attached('panelMainIcon'), mainPanelIcon)
    showMarkup(this.attached('pageTitle'), mainPanelText)
    showMarkup(this.attached('pageLabel'), this.label)
    this.attached('pageLabel').hidden = !displayPanelIcon
  }

  _createPanelUI(layerInfos: LayerRecord[]): void {
    const sources = findSources(this.model!, layerInfos)
    for (const [index, record] of layerInfos.entries()) this._createLayerListItem(record, sources[index]!)
    this.attached('emptyNode').hidden = this.pageMain.childElementCount > 0
    this.themeColorManager = new ThemeColorManager({
      updateNodes: [[this.attached('pageHeader'), 'background-color']],
      layerList: this.layerList,
      theme: this.appConfig.theme,
    })
  }

  private rebuildList(model: LayerInfos): void {
    const records = this.config.layerInfos ?? []
    const findEntry = (record?: LayerRecord) => this.layerList.find((entry) => entry.record === record)
    const sources = findSources(model, records)
    if (sources.every((source, index) => source?.layer === findEntry(records[index])?.source.layer)) return
    const isOpen = !!this.mapHandles
    const inactive = this.layerList.filter((entry) => !isActive(entry)).map(({ record }) => record)
    this.releaseMap()
    this._clearList()
    this._createPanelUI(records)
    if (!isOpen) return
    this.applyToMap()
    // Layers that the user turned off stay off when another one is added.
    for (const entry of this.layerList) if (inactive.includes(entry.record)) this._toggleLayer(entry)
  }

  private _clearList(): void {
    for (const { item, cluster } of this.layerList.splice(0)) {
      item.destroy()
      if (cluster) this.map.removeLayer(cluster)
    }
    this.pageMain.replaceChildren()
    this.note.clear()
  }

  /** Lists a layer as missing, unless it is still loading or was removed from the map. */
  private listMissing({ id, parentLayerID, label, layer }: LayerRecord): void {
    const { webMapResponse, itemInfo } = this.map
    const { errors = [] } = (webMapResponse ?? {}) as Partial<WebMapResponse>
    const { operationalLayers = [] } = itemInfo?.itemData ?? {}
    const topId = parentLayerID ?? id
    const isTop = (other: { id?: string }) => other.id === topId || other.id === id
    const isExpected = operationalLayers.some(isTop) && !errors.some(isTop)
    if (isExpected && !this.model!.find({ id: topId })) return
    const item = make('li', 'rec missing')
    item.append(
      showMarkup(make('span', 'recLabel'), sanitizeLabel(label || layer, layer)),
      make('small', '', { textContent: this.nls.missing }),
    )
    this.pageMain.append(item)
  }

  _createLayerListItem(record: LayerRecord, source: Source | null): void {
    if (!source) {
      this.listMissing(record)
      return
    }
    const isClustered = !!record.symbolData?.clusteringEnabled && source.type !== 'StreamLayer'
    const id = isClustered ? record.id + UNIQUE_APPEND_VAL_CL : record.id
    const duplicateCount = this.layerList.filter((entry) => entry.record.id === record.id).length
    const key = duplicateCount ? `${id}_${duplicateCount}` : id
    const cluster = isClustered ? this._getClusterLayer(key, record, source) : null
    const item = new LayerItem({ key, record, isClustered, nls: this.nls })
    const entry = { record, source, cluster, item }
    item.on('toggle', () => this._toggleLayer(entry))
    item.placeAt(this.pageMain)
    this.layerList.push(entry)
  }

  _getClusterLayer(id: string, lyrInfo: LayerRecord, source: Source): ClusterLayer {
    const infoTemplate =
      templateOf(source) ?? (lyrInfo.infoTemplate?.info ? new PopupTemplate(lyrInfo.infoTemplate.info) : null)
    const layer = new ClusterLayer({ id, map: this.map, lyrInfo, source, infoTemplate })
    layer.title = lyrInfo.label
    this.map.addLayer(layer)
    return layer
  }

  // While the panel is open

  private applyToMap(): void {
    if (this.mapHandles) return
    const { map, layerList } = this
    this.layerVisibilityManager = new LayerVisibilityManager({ configLayerList: layerList })
    if (map.infoWindow instanceof PopupBase) map.infoWindow.highlight = true
    this.liveCounts = new LiveCounts(map, layerList, this.config, this.note)
    this.mapHandles = handles(
      this.liveCounts,
      ...layerList.flatMap(({ cluster, source, record }) =>
        cluster ? [] : (drawConfigured(source, record) ?? []),
      ),
      { remove: () => this.layerVisibilityManager?.resetLayerVisibility() },
      ...layerList.flatMap(({ cluster }) =>
        cluster ? [{ remove: () => cluster.setVisibility(false) }] : [],
      ),
    )
    this.updateStates()
  }

  private releaseMap(): void {
    this.mapHandles?.remove()
    this.mapHandles = null
    this.layerVisibilityManager = null
    this.liveCounts = null
  }

  private updateStates(): void {
    for (const entry of this.layerList) entry.item.showActive(isActive(entry))
  }

  _toggleLayer({ cluster, source }: Entry): void {
    this.map.infoWindow.hide()
    if (cluster) {
      cluster.setVisibility(!cluster.visible)
      if (cluster.visible) {
        cluster.clusterFeatures()
        cluster.flashFeatures()
      }
    } else this.layerVisibilityManager?.show(source, !source.info.isShowInMap())
    this.updateStates()
  }
}

/** Whether the page is as narrow as on a phone. */
function isNarrow(): boolean {
  return window.innerWidth <= 470
}

function isActive({ cluster, source }: Entry): boolean {
  return cluster ? cluster.visible : source.info.isShowInMap()
}

/** The pop-up that the map has for a layer. */
function templateOf(source: Source): InfoTemplate | null {
  if (source.type !== 'Sublayer') return source.layer.infoTemplate
  return source.layer.infoTemplates?.[source.subLayerId]?.infoTemplate ?? null
}
