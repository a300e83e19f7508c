import type { RowId } from 'kesto/controls/Grid'
import type LayerInfo from 'kesto/LayerInfos/LayerInfo'
import type LayerInfos from 'kesto/LayerInfos/LayerInfos'
import showMissingLayers from 'kesto/showMissingLayers'
import Control from 'toolkit/Control'
import make from 'toolkit/make'
import type { Relationship } from './_RelationshipTable'
import ResourceManager from './_ResourceManager'
import TableFunctionController from './_TableFunctionController'
import type { AttributeTableConfig, LayerEntry } from './AttributeTableConfig'
import type texts from './nls/strings.json'
import showFailure from './showFailure'
import TableTabs from './TableTabs'
import utils from './utils'

export interface TablePagesOptions {
  map: LayerInfos['map']
  nls: typeof texts
  config: AttributeTableConfig
}

export interface LayerPage {
  paneId: string
  node: HTMLElement
  /** True if the tab was added at run time, so that the user can close it. */
  closable: boolean
}

interface RelationPage {
  paneId: string
  node: HTMLElement
  /** The IDs of the records whose related records are shown. */
  oids: RowId[]
  originalInfoId: string
}

interface Events {
  /** The user has closed the tables, or the last tab. */
  close: []
}

/** The tabs with their tables, and the toolbar for the active one. */
export default class TablePages extends Control<Events> {
  layerTabPages: LayerPage[] = []
  relationTabPagesSet = new Map<string, RelationPage>()
  _activeLayerInfoId: string | null = null
  _activeRelationshipKey: string | null = null
  #nls: typeof texts
  #map: TablePagesOptions['map']
  #manager: ResourceManager
  #toolbar: TableFunctionController
  #tabs: TableTabs
  #missingNotice = make('p', 'gone', { role: 'status', hidden: true })
  /** The selected tab that disappeared with its layer, and the one that was selected instead. */
  #lost: { id: string; substitute: string | null } | null = null

  constructor({ map, nls, config }: TablePagesOptions) {
    super({ baseClass: 'kesto-widget-attributetable-main' })
    this.#nls = nls
    this.#map = map
    this.#tabs = this.own(new TableTabs(nls.noTables))
    this.#manager = new ResourceManager(map, nls)
    this.#manager.setConfig(config)
    this.own({ remove: () => this.#manager.empty() })
    this.#toolbar = this.own(new TableFunctionController({ nls, ...config }))
    this.#toolbar.setResourceManager(this.#manager)
    this.#toolbar.placeAt(this)
    this.#toolbar.on('click-close', () => this.emit('close'))
    this.#toolbar.on('show-related-records', ({ layerInfoId, objectIds }) => {
      if (layerInfoId && objectIds?.length) this.showRelatedRecords(layerInfoId, objectIds).catch(showFailure)
    })
    this.domNode.append(this.#missingNotice)
    this.#tabs.placeAt(this)
    this.#tabs.on('select', () => this.tabChanged())
    this.#tabs.on('close', (id) => {
      if (this.relationTabPagesSet.has(id)) this.relationTabPageClose(id)
      else this.layerTabPageClose(id)
    })
  }

  override startup(): void {
    super.startup()
    this.#toolbar.startup()
  }

  /** Reads the map's layers, and opens the configured tabs. */
  async open(): Promise<void> {
    await this.#manager.updateLayerInfoResources(true)
    const model = await utils.readLayerInfosObj(this.#map)
    if (this.destroyed) return
    this.own(model.on('layerInfosIsShowInMapChanged', () => this.#toolbar.checkMapInteractiveFeature()))
    this.addConfiguredTabs()
    const [first] = this.layerTabPages
    if (first) this.#tabs.select(first.paneId)
  }

  /** Updates the tabs after layers were added to the map or removed from it. */
  async update(): Promise<void> {
    await this.#manager.updateLayerInfoResources(false)
    if (this.destroyed) return
    const { selected } = this.#tabs
    const isRemoved = (id: string) => !this.#manager.getLayerInfoById(id)
    for (const [key, page] of [...this.relationTabPagesSet])
      if (isRemoved(page.originalInfoId)) this.relationTabPageClose(key)
    for (const { paneId } of [...this.layerTabPages]) if (isRemoved(paneId)) this.removePage(paneId)
    this.addConfiguredTabs()
    this.selectLastTab()
    const { ids } = this.#tabs
    if (selected !== null && !ids.includes(selected))
      this.#lost = { id: selected, substitute: this.#tabs.selected }
    else if (this.#lost && this.#manager.getLayerInfoById(this.#lost.id)) {
      // A task that runs again removes its previous result at once, and adds the new one later.
      const { id, substitute } = this.#lost
      this.#lost = null
      if (selected === substitute) await this.addNewLayerTab(id)
    }
    const activeId = this._activeLayerInfoId
    if (activeId === null || !this.#manager.isReplaced(activeId)) return
    this.detachToolbar()
    this.tabChanged()
  }

  private addConfiguredTabs(): void {
    showMissingLayers(this.#missingNotice, this.#manager.missingLayers)
    for (const { id, name, show } of this.#manager.getConfigInfos() as LayerEntry[])
      if (show && !this.findPage(id)) this.addPage(id, name, false)
  }

  private findPage(id: string): LayerPage | undefined {
    return this.layerTabPages.find(({ paneId }) => paneId === id)
  }

  private addPage(paneId: string, title: string, closable: boolean): void {
    this.layerTabPages.push({ paneId, closable, node: this.#tabs.add(paneId, title, closable) })
  }

  tabChanged(): void {
    const id = this.#tabs.selected
    if (id === null) return
    const relation = this.relationTabPagesSet.get(id)
    if (!relation && id === this._activeLayerInfoId) return
    this.#toolbar.setActiveTable(null)
    this._activeLayerInfoId = relation ? null : id
    this._activeRelationshipKey = relation ? id : null
    if (relation) this.showRelationTable(relation)
    else this.showQueryTable(this.findPage(id)!)
  }

  /** Loads a layer's table, and shows it unless the user has switched to another tab in the meantime. */
  private showQueryTable({ paneId, node }: LayerPage): void {
    void this.load(
      () => this.#manager.getQueryTable(paneId),
      ({ isSupportQuery, table }) => {
        if (this._activeLayerInfoId !== paneId) return
        if (isSupportQuery && table) {
          if (table.domNode.parentElement !== node) node.replaceChildren(table.domNode)
          this.#toolbar.setActiveTable(table)
        } else {
          const text = this.#nls.unsupportQueryWarning
          node.replaceChildren(make('p', 'notice', { textContent: text }))
          this.#toolbar.resetButtonStatus()
        }
      },
      node,
    )
  }

  private showRelationTable({ paneId, node, oids, originalInfoId }: RelationPage): void {
    const loadTable = async () => {
      const table = await this.#manager.getRelationTable(originalInfoId, paneId)
      const layer = await this.#manager.getLayerInfoById(originalInfoId)?.getLayerObject()
      return { table, layer }
    }
    void this.load(
      loadTable,
      ({ table, layer }) => {
        if (this._activeRelationshipKey !== paneId || !table) return
        if (table.domNode.parentElement !== node) node.replaceChildren(table.domNode)
        this.#toolbar.setActiveTable(table, { layer: layer as never, selectedIds: oids })
      },
      node,
    )
  }

  /** Shows the layer that another widget has sent, in its existing tab or in a new one that can be closed. */
  async addNewLayerTab(layerInfoId: string): Promise<void> {
    if (!this.#manager.getLayerInfoById(layerInfoId)) await this.#manager.updateLayerInfoResources(false)
    const info = this.#manager.getLayerInfoById(layerInfoId)
    if (!info || this.destroyed) return
    // If the layer can't be loaded, this throws, and no tab is added.
    if (!this.findPage(layerInfoId)) await info.getLayerObject()
    if (this.destroyed) return
    if (!this.findPage(layerInfoId)) {
      this.#manager.addConfigInfo(info)
      this.addPage(info.id, titleOf(info), true)
    }
    this.#tabs.select(layerInfoId)
  }

  /** Opens a tab for each of the layer's relationships. Tabs that are already open show the new records instead. */
  async showRelatedRecords(layerInfoId: string, oids: RowId[]): Promise<void> {
    if (!this.#manager.getLayerInfoById(layerInfoId)) await this.#manager.updateLayerInfoResources(false)
    const relationships = await this.#manager.getRelationships(layerInfoId)
    if (this.destroyed) return
    for (const relationship of relationships.toReversed())
      this.addNewRelationTab(oids, relationship, layerInfoId)
  }

  addNewRelationTab(oids: RowId[], { _relKey: key = '', name }: Relationship, originalInfoId: string): void {
    const page = this.relationTabPagesSet.get(key)
    if (page) page.oids = oids
    else {
      const node = this.#tabs.add(key, name, true)
      this.relationTabPagesSet.set(key, { paneId: key, node, oids, originalInfoId })
    }
    this.#tabs.select(key)
  }

  layerTabPageClose(id: string): void {
    const isLast = this.layerTabPages.length === 1
    this.removePage(id)
    this.#manager.removeConfigInfo(id)
    if (isLast) this.emit('close')
    this.selectLastTab()
  }

  relationTabPageClose(key: string): void {
    this.relationTabPagesSet.delete(key)
    if (this._activeRelationshipKey === key) this.detachToolbar()
    this.#manager.removeRelationTable(key)
    this.#tabs.remove(key)
    this.selectLastTab()
  }

  private removePage(id: string): void {
    if (this._activeLayerInfoId === id) this.detachToolbar()
    this.layerTabPages = this.layerTabPages.filter(({ paneId }) => paneId !== id)
    this.#manager.removeLayerInfo(id)
    this.#tabs.remove(id)
  }

  /** Detaches the toolbar from the active table before that is removed. */
  private detachToolbar(): void {
    this.#toolbar.setActiveTable(null)
    this._activeLayerInfoId = this._activeRelationshipKey = null
  }

  private selectLastTab(): void {
    const last = this.layerTabPages.at(-1)?.paneId ?? this.#tabs.ids.at(-1)
    if (this.#tabs.selected === null && last !== undefined) this.#tabs.select(last)
  }

  focus(): void {
    this.#tabs.focus()
  }

  active(): void {
    this.#toolbar.active()
  }

  deactive(): void {
    this.#toolbar.deactive()
  }
}

function titleOf({ title, id }: LayerInfo): string {
  return title?.trim() || id
}
