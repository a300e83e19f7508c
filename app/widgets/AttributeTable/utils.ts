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
import ShownLayers from 'kesto/utils/ShownLayers'
import codeName from 'rules/fields/codeName'
import { escapeHTML } from 'toolkit/template'
import withTimeout from 'toolkit/withTimeout'
import type { FieldRecord, LayerEntry, PopupInfo } from './AttributeTableConfig'

/** The name that the table gives a layer, where several have the same title. */
type NamedLayerInfo = LayerInfo & { name?: string }

/** A layer with the ids that its pages are cut from, where its service can't count them off. */
export type PagedLayer = FeatureLayer & { _objectIds?: (number | string)[] | null }

type TableSupport = SupportTableInfo & { id: string }

/** Milliseconds for which the tables of all layers wait for a single one. */
const patience = 5000

/** What the tables and the settings page share: layers as entries, fields as columns, records as stores. */
const utils = {
  readLayerInfosObj(map: CorvaneMap): Promise<LayerInfos> {
    return LayerInfos.getInstance(map, (map as { itemInfo?: unknown }).itemInfo)
  },

  /** All layers from the top one on, then the tables. */
  async readLayerInfosFromMap(
    map: CorvaneMap,
    webMapOnly = false,
    skipMapNotes = false,
  ): Promise<LayerInfo[]> {
    const model = await told(utils.readLayerInfosObj(map))
    const all: LayerInfo[] = []
    const collect = (info: LayerInfo) => void all.push(info)
    if (webMapOnly) model.traversalLayerInfosOfWebmap(collect)
    else model.traversal(collect)
    const notes = skipMapNotes ? model.getMapNotesLayerInfoArray().flatMap((info) => info.subtree) : []
    const left = new Set(notes.map(({ id }) => id))
    return [...all.filter(({ id }) => !left.has(id)), ...model.getTableInfoArray()]
  },

  /** Null stands for a layer that can't be loaded. */
  async readLayerObjectsFromMap(
    map: CorvaneMap,
    webMapOnly?: boolean,
    skipMapNotes?: boolean,
  ): Promise<(LayerObject | null)[]> {
    const infos = await utils.readLayerInfosFromMap(map, webMapOnly, skipMapNotes)
    return Promise.all(infos.map((info) => info.getLayerObject().catch(() => null)))
  },

  readSupportTableInfoFromLayerInfos(infos: LayerInfo[]): Promise<TableSupport[]> {
    return Promise.all(infos.map(supportOf))
  },

  /** The layers that a table can show, each under a name of its own. */
  async readConfigLayerInfosFromMap(
    map: CorvaneMap,
    webMapOnly?: boolean,
    skipMapNotes?: boolean,
  ): Promise<NamedLayerInfo[]> {
    return (await utils.readConfigLayers(map, webMapOnly, skipMapNotes)).infos
  },

  /** The same, with what is known of each. */
  async readConfigLayers(
    map: CorvaneMap,
    webMapOnly?: boolean,
    skipMapNotes?: boolean,
  ): Promise<{ infos: NamedLayerInfo[]; support: TableSupport[] }> {
    const infos: NamedLayerInfo[] = await utils.readLayerInfosFromMap(map, webMapOnly, skipMapNotes)
    const support = await utils.readSupportTableInfoFromLayerInfos(infos)
    const shown = infos.filter((_, index) => support[index]!.isSupportedLayer)
    const titles = shown.map(({ title }) => title)
    const isShared = (title?: string) => titles.indexOf(title) !== titles.lastIndexOf(title)
    for (const info of shown) info.name = isShared(info.title) ? `${info.title}-${info.id}` : info.title
    return { infos: shown, support: support.filter(({ isSupportedLayer }) => isSupportedLayer) }
  },

  getConfigInfosFromLayerInfos(infos: LayerInfo[]): LayerEntry[] {
    return infos.map((info) => utils.getConfigInfoFromLayerInfo(info))
  },

  getConfigInfoFromLayerInfo(info: NamedLayerInfo): LayerEntry {
    const popupInfo = info.getPopupInfo() as PopupInfo | null
    const own = (info.layerObject as Partial<FeatureLayer>).fields ?? []
    const fields = popupInfo && !popupInfo.description ? fieldsOfPopup(popupInfo, own) : undefined
    return {
      name: info.name || info.title || '',
      id: info.id,
      show: ShownLayers.isShownWithout(info),
      layer: { url: info.getUrl(), ...(fields && { fields }) },
    }
  },

  /** By keys in the order of the columns. */
  generateColumnsFromFields(
    popupInfo: PopupInfo | null | undefined,
    fields: FieldRecord[],
    typeIdField?: string | null,
    types?: SubType[] | null,
    sortable = false,
  ): Record<string, GridColumn> {
    const isOnly = fields.length === 1
    const layer = { typeIdField, types }
    const columns = fields.map((field, index): [string, GridColumn] => {
      const { name, alias, show, _pk } = field
      const hidden = !isOnly && show === false
      const format = popupInfo?.fieldInfos?.find(({ fieldName }) => fieldName === name)?.format ?? null
      const column: GridColumn = {
        label: alias || name,
        className: `field${index}`,
        field: name,
        hidden,
        unhidable: hidden && !!_pk,
        sortable,
        formatter: formatterFor(field, format),
        get: cellValue(field, layer),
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

  /** Reads the layer page by page, and remembers what it has read. */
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

  /** Hands every target to the mixer together with the first source of the same key. */
  merge<T extends object, S extends object>(
    targets: T[],
    sources: S[],
    key: keyof T & keyof S,
    mixer: (target: T, source: S) => void,
  ): void {
    for (const target of targets) {
      const source = sources.find((candidate) => (candidate[key] as unknown) === target[key])
      if (source) mixer(target, source)
    }
  },

  /** The items in the order of a list, and after them those that it doesn't name. Takes them out of `items`. */
  syncOrderWith<T extends object>(items: T[], orderList: object[] | null | undefined, key: string): T[] {
    if (!Array.isArray(orderList) || !key) return items
    const valueIn = (entry: object) => (entry as Record<string, unknown>)[key]
    const ordered = orderList.flatMap((entry) => {
      const index = items.findIndex((item) => valueIn(item) === valueIn(entry))
      return index < 0 ? [] : items.splice(index, 1)
    })
    return [...ordered, ...items]
  },
}

export default utils

/**
 * A layer whose service doesn't say what it is, or not in time, counts as one that has a table: that tells what is
 * wrong, and asks again.
 */
async function supportOf(info: LayerInfo): Promise<TableSupport> {
  const known = await withTimeout(patience, info.getSupportTableInfo()).catch(() => null)
  if (known?.layerType) return { ...known, id: info.id }
  const isLeaf = info.isLeaf()
  return { isSupportedLayer: isLeaf, isSupportQuery: isLeaf, layerType: null, id: info.id }
}

async function told<T>(result: Promise<T>): Promise<T> {
  try {
    return await result
  } catch (error) {
    console.error(error)
    throw error
  }
}

function fieldsOfPopup({ fieldInfos }: PopupInfo, own: FieldRecord[]): FieldRecord[] {
  const records = (fieldInfos ?? []).map(
    ({ fieldName, label, visible, format }): FieldRecord => ({
      name: fieldName,
      alias: label,
      show: visible,
      format,
    }),
  )
  if (!records.length) return own
  const names = new Set(own.map(({ name }) => name))
  const known = own.length ? records.filter(({ name }) => names.has(name)) : records
  if (known[0] && !known.some(({ show }) => show)) known[0].show = true
  return known
}

/** Formatters give markup; names of codes and texts that are no dates come through them as well. */
function formatterFor(field: FieldRecord, format: ValueFormat | null): GridColumn['formatter'] {
  const { type } = field
  if (type === 'corvaneFieldTypeString') return utils.urlFormatter
  const kind = type && kindOf(type)
  if (kind === 'date')
    return (value) => escapeHTML(utils.dateFormatter(format ?? field.format ?? null, value))
  if (kind !== 'number') return undefined
  // In a column of years all are written as years, in others none.
  return (value, first = [value]) =>
    escapeHTML(utils.numberFormatter(format ?? formatFor(first, field), value))
}

/** What a cell shows: names in the place of codes, which may depend on the record's sub-type. */
function cellValue(field: FieldRecord, layer: DescribedFields): GridColumn['get'] {
  const { name, type } = field
  if (type === 'corvaneFieldTypeDate' && !hasNames(field, layer)) return undefined
  const described = { ...layer, fields: [field] }
  return (row) => {
    const value = codeName(row, name, described) ?? row[name]
    return value === undefined || Number.isNaN(value) ? '' : value
  }
}

/** Whether a column's values have names in all records or in those of some sub-types; a range has none. */
function hasNames({ name, domain }: FieldRecord, { typeIdField, types }: DescribedFields): boolean {
  const isNamed = domain?.codedValues || types?.some((entry) => entry.domains?.[name]?.codedValues)
  return !!isNamed || name === typeIdField
}
