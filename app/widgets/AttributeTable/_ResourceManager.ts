import type FeatureLayer from 'corvane/layers/FeatureLayer'
import type CorvaneMap from 'corvane/map'
import type LayerInfo from 'kesto/LayerInfos/LayerInfo'
import type { Texts } from 'toolkit/i18n'
import { loadingTexts } from 'toolkit/Loading'
import FeatureTable from './_FeatureTable'
import RelationshipTable, { type Relationship } from './_RelationshipTable'
import type { AttributeTableConfig, LayerEntry, StoredEntry } from './AttributeTableConfig'
import { findStoredLayers, titleOf } from './completeEntries'
import utils from './utils'

export interface QueryTable {
  isSupportQuery: boolean
  table: FeatureTable | null
}

/** The widget's layers and their tables. A table is only created again after it was removed. */
export default class ResourceManager {
  /** The tables of layers that have been created so far, by layer ID. */
  featureTableSet: Record<string, FeatureTable> = {}
  /** The names of layers that should have a table, but aren't on this map. */
  missingLayers: string[] = []
  #config: AttributeTableConfig = {}
  #entries: LayerEntry[] = []
  #infos = new Map<string, LayerInfo>()
  #relationTables = new Map<string, RelationshipTable>()

  constructor(
    private map: CorvaneMap,
    private nls: Texts,
  ) {}

  setConfig(config: AttributeTableConfig): void {
    this.#config = config
  }

  /** Updates the entries to match the map's layers, and drops those of layers that were removed. */
  async updateLayerInfoResources(isFirst: boolean): Promise<void> {
    const infos = await utils.readLayerInfosFromMap(this.map)
    this.#infos = new Map(infos.map((info) => [info.id, info]))
    const existing = isFirst ? [] : this.#entries.filter(({ id }) => this.#infos.has(id))
    const isNew = ({ id }: LayerEntry) => !existing.some((entry) => entry.id === id)
    const stored = this.#config.layerInfos ?? []
    const layers = findStoredLayers(stored, infos, this.map)
    const missing = stored.filter((_, index) => layers[index] === undefined)
    const configured = mergeEntries(layers, stored)
    // If configured layers are missing, the map may have others instead, or be another map.
    const others = missing.length || !stored.length ? await this.createDefaultEntries(configured) : []
    this.#entries = [...existing, ...[...configured, ...others].filter(isNew)]
    const shownTitles = this.#entries.filter(({ show }) => show).map(({ id }) => this.#infos.get(id)?.title)
    this.missingLayers = missing
      .filter((entry) => entry.show !== false && !shownTitles.includes(titleOf(entry)))
      .map(({ name, id }) => name || id)
  }

  /** Default entries for the other layers. As on the settings page, layers that are visible on the map have a table. */
  private async createDefaultEntries(configured: LayerEntry[]): Promise<LayerEntry[]> {
    const { infos, support } = await utils.readConfigLayers(this.map, true, true)
    return utils
      .getConfigInfosFromLayerInfos(infos)
      .map((entry, index) => ({ ...entry, show: entry.show && support[index]!.isSupportQuery }))
      .filter(({ id }) => !configured.some((entry) => entry.id === id))
  }

  getConfigInfos(): LayerEntry[] {
    return this.#entries
  }

  getLayerInfoById(id: string): LayerInfo | undefined {
    return this.#infos.get(id)
  }

  addConfigInfo(info: LayerInfo): void {
    if (!this.#entries.some(({ id }) => id === info.id))
      this.#entries.push({ ...utils.getConfigInfoFromLayerInfo(info), show: false })
  }

  removeConfigInfo(id: string): void {
    const isConfigured = this.#config.layerInfos?.some((entry) => entry.id === id)
    if (!isConfigured) this.#entries = this.#entries.filter((entry) => entry.id !== id)
  }

  /** Whether a layer's table belongs to an earlier result of a task, which had the same ID. */
  isReplaced(id: string): boolean {
    const table = this.featureTableSet[id]
    return !!table && table.layerInfo !== this.#infos.get(id)
  }

  /** Destroys a layer's table. The next request creates a new one. */
  removeLayerInfo(id: string): void {
    this.featureTableSet[id]?.destroy()
    delete this.featureTableSet[id]
  }

  async getQueryTable(id: string): Promise<QueryTable> {
    const layerInfo = this.#infos.get(id)
    if (!layerInfo) return { isSupportQuery: false, table: null }
    const { layerType, isSupportQuery, otherReasonCanNotSupport } = await layerInfo.getSupportTableInfo()
    if (!layerType) throw new Error(loadingTexts.failed)
    if (!isSupportQuery && !otherReasonCanNotSupport) return { isSupportQuery, table: null }
    const { map, nls } = this
    const configedInfo =
      this.#entries.find((entry) => entry.id === id) ?? utils.getConfigInfoFromLayerInfo(layerInfo)
    if (this.isReplaced(id)) this.removeLayerInfo(id)
    this.featureTableSet[id] ??= new FeatureTable({ map, layerInfo, configedInfo, nls })
    return { isSupportQuery: true, table: this.featureTableSet[id] }
  }

  /** A layer's relationships, each with the related layer or table if the map has it. */
  async getRelationships(id: string): Promise<Relationship[]> {
    const info = this.#infos.get(id)
    const layer = (await info?.getLayerObject()) as FeatureLayer | null | undefined
    if (!info || !layer?.relationships?.length) return []
    const related = await info.getRelatedTableInfoArray()
    return layer.relationships.map(({ id: relationshipId, relatedTableId, name }) => ({
      id: relationshipId,
      relatedTableId,
      name,
      objectIdField: '',
      shipInfo: related.find((other) => endsWithId(other.getUrl(), relatedTableId)) ?? null,
      _relKey: `${id}_${relationshipId}_${relatedTableId}`,
    }))
  }

  async getRelationTable(originalInfoId: string, key: string): Promise<RelationshipTable | null> {
    const existing = this.#relationTables.get(key)
    if (existing) return existing
    const originalInfo = this.#infos.get(originalInfoId)
    const relationship = (await this.getRelationships(originalInfoId)).find(({ _relKey }) => _relKey === key)
    if (!originalInfo || !relationship) return null
    const configInfo = this.#entries.find(({ id }) => id === relationship.shipInfo?.id)
    const table = new RelationshipTable({ relationship, originalInfo, configInfo, nls: this.nls })
    this.#relationTables.set(key, table)
    return table
  }

  removeRelationTable(key: string): void {
    this.#relationTables.get(key)?.destroy()
    this.#relationTables.delete(key)
  }

  isEmpty(): boolean {
    return !this.#infos.size
  }

  empty(): void {
    for (const id of Object.keys(this.featureTableSet)) this.removeLayerInfo(id)
    for (const key of [...this.#relationTables.keys()]) this.removeRelationTable(key)
    this.#infos.clear()
    this.#entries = []
  }
}

function mergeEntries(layers: (LayerInfo | null | undefined)[], stored: StoredEntry[]): LayerEntry[] {
  return stored.flatMap((entry, index) => {
    const info = layers[index]
    if (!info) return []
    const defaults = utils.getConfigInfoFromLayerInfo(info)
    // Entries with a URL were named after their layer, so another name means that the layer has been renamed.
    const isRenamed = !!entry.layer?.url && titleOf(entry) !== info.title
    return { ...defaults, ...entry, ...(isRenamed && { name: defaults.name }), id: info.id }
  })
}

function endsWithId(url: string | undefined, layerId: number): boolean {
  return new RegExp(`/${layerId}/?(\\?|$)`).test(url ?? '')
}
