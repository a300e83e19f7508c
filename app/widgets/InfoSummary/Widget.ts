import PopupTemplate from 'corvane/controls/PopupTemplate'
import type InfoTemplate from 'corvane/InfoTemplate'
import type { WebMapResponse } from 'corvane/orlune/utils'
import PopupBase from 'corvane/PopupBase'
import type { LiveAppConfig, Position } from 'kesto/AppConfig'
import BaseWidget from 'kesto/BaseWidget'
import LayerInfos from 'kesto/LayerInfos/LayerInfos'
import room from 'kesto/room'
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
import LiveFigures from './js/LiveFigures'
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
  private taken: Handle | null = null
  /** The room on the page that the widget uses while it is open. */
  private standing: Handle | null = null
  private figures: LiveFigures | null = null
  private note = this.own(new FailureNote(this.nls, this.attached('failuresNode')))

  private pageMain = this.attached('pageMain')

  override postCreate(): void {
    super.postCreate()
    this._updatePanelHeader()
    this.note.on('tryAgain', () => this.figures?.refreshLayers())
    this.listen(window, 'resize', () => this.standing && this.setPosition(this.position))
    // After a phone is rotated, panels at the sides of the map move a moment later.
    const map = document.getElementById(kestoConfig.mapId)
    if (map) this.watchSize(() => this.standing && isNarrow() && this.standBelowMap(), map)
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
        this.own(model.on('layerInfosChanged', () => this.listAnew(model)))
        this.own(model.on('layerInfosIsShowInMapChanged', () => this.showStates()))
        if (this.state !== 'closed') this.takeMap()
      },
      this.attached('pageContent'),
    )
  }

  override onOpen(): void {
    this.takeRoom()
    if (this.model) this.takeMap()
  }

  override onClose(): void {
    this.letGo()
    this.standing?.remove()
    this.standing = null
  }

  override onAppConfigChanged(appConfig: LiveAppConfig, reason: string): void {
    const [style] = appConfig.theme?.styles ?? []
    if (reason === 'styleChange' && style) this.themeColorManager?.setStyle(style)
  }

  // Position

  /** Places the panel at the trailing edge of the map, where the theme has room. On phones, it takes the lower half. */
  override setPosition(position: Position, container?: HTMLElement | string): void {
    const column = room.placeOf('column')
    // The style sheet limits the panel's height by this, so that it doesn't cover what is below it.
    this.domNode.style.setProperty('--below', `${column?.bottom || 0}px`)
    if (isNarrow()) this.standBelowMap()
    else if (column) super.setPosition(column)
    else super.setPosition(position, container)
    if (this.standing) this.takeRoom()
  }

  private standBelowMap(): void {
    super.setPosition({ ...room.belowMap, height: '50%' })
  }

  private takeRoom(): void {
    const { standing } = this
    // Reset this first: the map's new size calls `setPosition` again before this method has finished.
    this.standing = null
    standing?.remove()
    if (isNarrow()) {
      const edge = room.takeLowerEdge(() => this.appConfig.map.position?.bottom)
      edge.rise(Math.round(window.innerHeight / 2))
      this.standing = edge
    } else this.standing = room.lieOver(this.domNode)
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

  private listAnew(model: LayerInfos): void {
    const records = this.config.layerInfos ?? []
    const listed = (record?: LayerRecord) => this.layerList.find((entry) => entry.record === record)
    const sources = findSources(model, records)
    if (sources.every((source, index) => source?.layer === listed(records[index])?.source.layer)) return
    const isOpen = !!this.taken
    const off = this.layerList.filter((entry) => !isActive(entry)).map(({ record }) => record)
    this.letGo()
    this._clearList()
    this._createPanelUI(records)
    if (!isOpen) return
    this.takeMap()
    // Layers that the user turned off stay off when another one is added.
    for (const entry of this.layerList) if (off.includes(entry.record)) this._toggleLayer(entry)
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
    const top = parentLayerID ?? id
    const isTop = (other: { id?: string }) => other.id === top || other.id === id
    const isExpected = operationalLayers.some(isTop) && !errors.some(isTop)
    if (isExpected && !this.model!.find({ id: top })) return
    const line = make('li', 'rec missing')
    line.append(
      showMarkup(make('span', 'recLabel'), sanitizeLabel(label || layer, layer)),
      make('small', '', { textContent: this.nls.missing }),
    )
    this.pageMain.append(line)
  }

  _createLayerListItem(record: LayerRecord, source: Source | null): void {
    if (!source) {
      this.listMissing(record)
      return
    }
    const isClustered = !!record.symbolData?.clusteringEnabled && source.type !== 'StreamLayer'
    const id = isClustered ? record.id + UNIQUE_APPEND_VAL_CL : record.id
    const twins = this.layerList.filter((entry) => entry.record.id === record.id).length
    const key = twins ? `${id}_${twins}` : id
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

  private takeMap(): void {
    if (this.taken) return
    const { map, layerList } = this
    this.layerVisibilityManager = new LayerVisibilityManager({ configLayerList: layerList })
    if (map.infoWindow instanceof PopupBase) map.infoWindow.highlight = true
    this.figures = new LiveFigures(map, layerList, this.config, this.note)
    this.taken = handles(
      this.figures,
      ...layerList.flatMap(({ cluster, source, record }) =>
        cluster ? [] : (drawConfigured(source, record) ?? []),
      ),
      { remove: () => this.layerVisibilityManager?.resetLayerVisibility() },
      ...layerList.flatMap(({ cluster }) =>
        cluster ? [{ remove: () => cluster.setVisibility(false) }] : [],
      ),
    )
    this.showStates()
  }

  private letGo(): void {
    this.taken?.remove()
    this.taken = null
    this.layerVisibilityManager = null
    this.figures = null
  }

  private showStates(): void {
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
    this.showStates()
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
