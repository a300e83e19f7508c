import type Geometry from 'corvane/geometry/Geometry'
import type FeatureLayer from 'corvane/layers/FeatureLayer'
import kindOf from 'corvane/layers/fieldKinds'
import { type DescribedFields, formatFor, type SubType, type ValueFormat } from 'corvane/layers/fieldText'
import type CorvaneMap from 'corvane/map'
import type { GridColumn, Row } from 'kesto/controls/Grid'
import FeatureLayerQueryStore from 'kesto/controls/grid/FeatureLayerQueryStore'
import MemoryStore from 'kesto/controls/grid/MemoryStore'
import type LayerInfo from 'kesto/LayerInfos/LayerInfo'
import LayerInfos from 'kesto/LayerInfos/LayerInfos'
import type { LayerObject, SupportTableInfo } from 'kesto/LayerInfos/records'
import fieldFormatter from 'kesto/utils/fieldFormatter'
import LayerVisibilityOverrides from 'kesto/utils/LayerVisibilityOverrides'
import getCodedValueName from 'rules/fields/getCodedValueName'
import { escapeHTML } from 'toolkit/template'
import withTimeout from 'toolkit/withTimeout'
import type { FieldRecord, LayerEntry, PopupInfo } from './AttributeTableConfig'

/** `name` is unique, even if several layers have the same title. */
type NamedLayerInfo = LayerInfo & { name?: string }

/** If the service doesn't support pagination, pages are read by these IDs. */
export type PagedLayer = FeatureLayer & { _objectIds?: (number | string)[] | null }

type TableSupport = SupportTableInfo & { id: string }

/** Milliseconds that the tables of all layers wait for a single layer. */
const timeout = 5000

/** For the tables and the settings page: turns layers into entries, fields into columns, and records into stores. */
const utils = {
  readLayerInfosObj(map: CorvaneMap): Promise<LayerInfos> {
    return LayerInfos.getInstance(map, (map as { itemInfo?: unknown }).itemInfo)
  },

  /** All layers from top to bottom, then the tables. */
  async readLayerInfosFromMap(
    map: CorvaneMap,
    webMapOnly = false,
    skipMapNotes = false,
  ): Promise<LayerInfo[]> {
    const model = await logError(utils.readLayerInfosObj(map))
    const all: LayerInfo[] = []
    const collect = (info: LayerInfo) => void all.push(info)
    if (webMapOnly) model.traversalLayerInfosOfWebmap(collect)
    else model.traversal(collect)
    const notes = skipMapNotes ? model.getMapNotesLayerInfoArray().flatMap((info) => info.subtree) : []
    const excluded = new Set(notes.map(({ id }) => id))
    return [...all.filter(({ id }) => !excluded.has(id)), ...model.getTableInfoArray()]
  },

  /** Layers that can't be loaded are null. */
  async readLayerObjectsFromMap(
    map: CorvaneMap,
    webMapOnly?: boolean,
    skipMapNotes?: boolean,
  ): Promise<(LayerObject | null)[]> {
    const infos = await utils.readLayerInfosFromMap(map, webMapOnly, skipMapNotes)
    return Promise.all(infos.map((info) => info.getLayerObject().catch(() => null)))
  },

  readSupportTableInfoFromLayerInfos(infos: LayerInfo[]): Promise<TableSupport[]> {
    return Promise.all(infos.map(checkSupport))
  },

  /** The layers that can have a table, each with a unique name. */
  async readConfigLayerInfosFromMap(
    map: CorvaneMap,
    webMapOnly?: boolean,
    skipMapNotes?: boolean,
  ): Promise<NamedLayerInfo[]> {
    return (await utils.readConfigLayers(map, webMapOnly, skipMapNotes)).infos
  },

  /** Like `readConfigLayerInfosFromMap`, but also returns what each layer supports. */
  async readConfigLayers(
    map: CorvaneMap,
    webMapOnly?: boolean,
    skipMapNotes?: boolean,
  ): Promise<{ infos: NamedLayerInfo[]; support: TableSupport[] }> {
    const infos: NamedLayerInfo[] = await utils.readLayerInfosFromMap(map, webMapOnly, skipMapNotes)
    const support = await utils.readSupportTableInfoFromLayerInfos(infos)
    const supported = infos.filter((_, index) => support[index]!.isSupportedLayer)
    const titles = supported.map(({ title }) => title)
    const isShared = (title?: string) => titles.indexOf(title) !== titles.lastIndexOf(title)
    for (const info of supported) info.name = isShared(info.title) ? `${info.title}-${info.id}` : info.title
    return { infos: supported, support: support.filter(({ isSupportedLayer }) => isSupportedLayer) }
  },

  getConfigInfosFromLayerInfos(infos: LayerInfo[]): LayerEntry[] {
    return infos.map((info) => utils.getConfigInfoFromLayerInfo(info))
  },

  getConfigInfoFromLayerInfo(info: NamedLayerInfo): LayerEntry {
    const popupInfo = info.getPopupInfo() as PopupInfo | null
    const layerFields = (info.layerObject as Partial<FeatureLayer>).fields ?? []
    const fields = popupInfo && !popupInfo.description ? fieldsOfPopup(popupInfo, layerFields) : undefined
    return {
      name: info.name || info.title || '',
      id: info.id,
      show: LayerVisibilityOverrides.isShownWithoutTools(info),
      layer: { url: info.getUrl(), ...(fields && { fields }) },
    }
  },

  /** Creates the grid's columns. Their keys are numbered in the order of the fields. */
  generateColumnsFromFields(
    popupInfo: PopupInfo | null | undefined,
    fields: FieldRecord[],
    typeIdField?: string | null,
    types?: SubType[] | null,
    sortable = false,
  ): Record<string, GridColumn> {
    const isOnlyField = fields.length === 1
    const layer = { typeIdField, types }
    const columns = fields.map((field, index): [string, GridColumn] => {
      const { name, alias, show, _pk } = field
      const hidden = !isOnlyField && show === false
      const format = popupInfo?.fieldInfos?.find(({ fieldName }) => fieldName === name)?.format ?? null
      const column: GridColumn = {
        label: alias || name,
        className: `field${index}`,
        field: name,
        hidden,
        unhidable: hidden && !!_pk,
        sortable,
        formatter: formatterFor(field, format),
        get: valueGetterFor(field, layer),
        align: kindOf(field.type) === 'number' && !hasNames(field, layer) ? 'end' : undefined,
      }
      return [`field${index}`, column]
    })
    return Object.fromEntries(columns)
  },

  getTypeName: fieldFormatter.getTypeName,
  getCodeValue: fieldFormatter.getCodedValue,
  urlFormatter: (value: unknown) => fieldFormatter.getFormattedUrl(value),
  dateFormatter: (format: ValueFormat | null, value: unknown) =>
    fieldFormatter.getFormattedDate(value, format),
  numberFormatter: (format: ValueFormat | null, value: unknown) =>
    fieldFormatter.getFormattedNumber(value, format),

  /** Creates a store that reads the layer page by page, and caches what it has read. */
  generateCacheStore(
    layer: PagedLayer,
    totalCount: number,
    batchCount: number,
    where?: string | null,
    spatialFilter?: Geometry | null,
  ): FeatureLayerQueryStore {
    const objectIds = layer._objectIds ?? null
    return new FeatureLayerQueryStore({
      layer,
      objectIds,
      totalCount,
      batchCount,
      where: where || '1=1',
      spatialFilter,
    })
  },

  generateMemoryStore(rows: Row[] | null | undefined, idProperty: string): MemoryStore {
    return new MemoryStore(rows ?? [], idProperty)
  },

  /** Calls `mergeItem` with each target and the first source that has the same key. */
  merge<T extends object, S extends object>(
    targets: T[],
    sources: S[],
    key: keyof T & keyof S,
    mergeItem: (target: T, source: S) => void,
  ): void {
    for (const target of targets) {
      const source = sources.find((candidate) => (candidate[key] as unknown) === target[key])
      if (source) mergeItem(target, source)
    }
  },

  /** Returns the items in the order of another list, then those that it lacks. `items` keeps only the latter. */
  syncOrderWith<T extends object>(items: T[], orderList: object[] | null | undefined, key: string): T[] {
    if (!Array.isArray(orderList) || !key) return items
    const getKey = (entry: object) => (entry as Record<string, unknown>)[key]
    const ordered = orderList.flatMap((entry) => {
      const index = items.findIndex((item) => getKey(item) === getKey(entry))
      return index < 0 ? [] : items.splice(index, 1)
    })
    return [...ordered, ...items]
  },
}

export default utils

/**
 * Checks whether a layer can have a table. If its service fails or takes too long, the layer counts as one that can,
 * because the table shows the error and a button to try again.
 */
async function checkSupport(info: LayerInfo): Promise<TableSupport> {
  const supportInfo = await withTimeout(timeout, info.getSupportTableInfo()).catch(() => null)
  if (supportInfo?.layerType) return { ...supportInfo, id: info.id }
  const isLeaf = info.isLeaf()
  return { isSupportedLayer: isLeaf, isSupportQuery: isLeaf, layerType: null, id: info.id }
}

async function logError<T>(result: Promise<T>): Promise<T> {
  try {
    return await result
  } catch (error) {
    console.error(error)
    throw error
  }
}

function fieldsOfPopup({ fieldInfos }: PopupInfo, layerFields: FieldRecord[]): FieldRecord[] {
  const records = (fieldInfos ?? []).map(
    ({ fieldName, label, visible, format }): FieldRecord => ({
      name: fieldName,
      alias: label,
      show: visible,
      format,
    }),
  )
  if (!records.length) return layerFields
  const names = new Set(layerFields.map(({ name }) => name))
  const existing = layerFields.length ? records.filter(({ name }) => names.has(name)) : records
  if (existing[0] && !existing.some(({ show }) => show)) existing[0].show = true
  return existing
}

/**
 * Formatters return HTML, so numbers and dates are escaped: their values can also be names of codes, or any other text.
 */
function formatterFor(field: FieldRecord, format: ValueFormat | null): GridColumn['formatter'] {
  const { type } = field
  if (type === 'corvaneFieldTypeString') return utils.urlFormatter
  const kind = type && kindOf(type)
  if (kind === 'date')
    return (value) => escapeHTML(utils.dateFormatter(format ?? field.format ?? null, value))
  if (kind !== 'number') return undefined
  // Either all values of a column are formatted as years, or none.
  return (value, firstValues = [value]) =>
    escapeHTML(utils.numberFormatter(format ?? formatFor(firstValues, field), value))
}

/** The value that a cell shows. Codes are replaced with their names, which may depend on the record's subtype. */
function valueGetterFor(field: FieldRecord, layer: DescribedFields): GridColumn['get'] {
  const { name, type } = field
  if (type === 'corvaneFieldTypeDate' && !hasNames(field, layer)) return undefined
  const description = { ...layer, fields: [field] }
  return (row) => {
    const value = getCodedValueName(row, name, description) ?? row[name]
    return value === undefined || Number.isNaN(value) ? '' : value
  }
}

/** Whether the field has names for its values, at least in some subtypes. Ranges have no names. */
function hasNames({ name, domain }: FieldRecord, { typeIdField, types }: DescribedFields): boolean {
  const hasCodedValues = domain?.codedValues || types?.some((entry) => entry.domains?.[name]?.codedValues)
  return !!hasCodedValues || name === typeIdField
}
