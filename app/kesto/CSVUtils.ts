import readPages from 'corvane/layers/features/readPages'
import type { SubType, ValueFormat } from 'corvane/layers/fieldText'
import type { CancellablePromise } from 'corvane/request'
import type TimeExtent from 'corvane/TimeExtent'
import type Query from 'corvane/tasks/query'
import getCodedValueName, { fieldsToRead } from 'rules/fields/getCodedValueName'
import { type Column, csvHeader, csvLines } from './export/csv'
import runExport, { inBatches, type ProgressMonitor, silentMonitor } from './export/runExport'
import saveFile from './export/saveFile'
import fieldFormatter from './utils/fieldFormatter'
import type { FieldInfo } from './utils/fields'

type Attributes = Record<string, unknown>

/** A feature layer, or whatever describes one. */
export interface ExportedLayer {
  url?: string | null
  /** False if the layer's features are in the page, even if `url` is set to the file that they came from. */
  hasService?: boolean
  fields?: FieldInfo[] | null
  graphics?: { attributes: Attributes }[]
  getDefinitionExpression?(): string | null | undefined
  /** The time extent that the map shows of the layer. */
  _time?: TimeExtent | null
  objectIdField?: string | null
  typeIdField?: string | null
  types?: SubType[] | null
}

export interface ExportOptions {
  /** The records to export. By default, those of the layer. */
  datas?: Attributes[] | null
  /** Exports the layer's graphics in the page instead of all records of its service. */
  fromClient?: boolean
  outFields?: FieldInfo[] | null
  filterExpression?: string | null
  /** More parameters for querying the layer's records, such as their order. */
  query?: Partial<Query>
  formatDate?: boolean
  formatCodedValue?: boolean
  /** Has no effect: numbers are always written without formatting, so that they stay numbers. */
  formatNumber?: boolean
  popupInfo?: { fieldInfos?: { fieldName: string; format?: ValueFormat | null }[] | null } | null
}

/** Exports tables as CSV files. */
const CSVUtils = {
  /** Writes records under the names of the columns. Callers can ignore failures, because the user is notified. */
  exportCSV(filename: string, datas: Attributes[], columns: Column[]): CancellablePromise<void> {
    return runExport(`${filename}.csv`, (monitor) =>
      CSVUtils._write(filename, columns, inBatches(datas, monitor), monitor),
    )
  },

  /** Writes the given records, or the layer's, with codes, subtypes, and dates in readable form. */
  exportCSVFromFeatureLayer(
    filename: string,
    layer: ExportedLayer,
    options: ExportOptions = {},
  ): CancellablePromise<void> {
    return runExport(`${filename}.csv`, (monitor) => {
      const { data, outFields } = prepareExport(layer, options, monitor)
      return CSVUtils._write(filename, outFields, data, monitor, (records) =>
        formatRecords(layer, records, outFields, options),
      )
    })
  },

  exportCSVByAttributes(
    filename: string,
    layer: ExportedLayer,
    attributes: Attributes[],
    options?: ExportOptions,
  ): CancellablePromise<void> {
    return CSVUtils.exportCSVFromFeatureLayer(filename, layer, { ...options, datas: attributes })
  },

  exportCSVByGraphics(
    filename: string,
    layer: ExportedLayer,
    graphics: { attributes: Attributes }[],
    options?: ExportOptions,
  ): CancellablePromise<void> {
    const attributes = graphics.map((graphic) => graphic.attributes)
    return CSVUtils.exportCSVByAttributes(filename, layer, attributes, options)
  },

  /** All records at once, and the columns. */
  async _getExportData(
    layer: ExportedLayer,
    options: ExportOptions = {},
  ): Promise<{ data: Attributes[]; outFields: FieldInfo[] }> {
    const { data, outFields } = prepareExport(layer, options, silentMonitor)
    const all: Attributes[] = []
    for await (const records of data) for (const record of records) all.push(record)
    return { data: all, outFields }
  },

  /** Records in readable form, with the columns' titles as keys. If columns share a title, the last one counts. */
  _formattedData(
    layer: ExportedLayer,
    records: Attributes[],
    outFields: FieldInfo[],
    options: ExportOptions = {},
  ): { datas: Attributes[]; columns: string[] } {
    const titles = outFields.map(({ name, alias }) => [alias || name, name] as const)
    const datas = formatRecords(layer, records, outFields, options).map((record) =>
      Object.fromEntries(titles.map(([title, name]) => [title, record[name]])),
    )
    return { datas, columns: titles.map(([title]) => title) }
  },

  async _createCSVStr(datas: Attributes[], columns: Column[]): Promise<string> {
    return csvHeader(columns) + csvLines(columns, datas)
  },

  async _download(fileName: string, ...parts: string[]): Promise<void> {
    // Spreadsheets recognize UTF-8 only by a byte order mark at the start.
    saveFile(fileName, ['\uFEFF', ...parts], 'text/csv')
  },

  /** Builds the text part by part, so that a long table neither fills the memory nor holds up the page. */
  async _write(
    filename: string,
    columns: Column[],
    data: AsyncIterable<Attributes[]>,
    monitor: ProgressMonitor,
    format = (records: Attributes[]) => records,
  ): Promise<void> {
    const parts = [csvHeader(columns)]
    for await (const records of data) {
      parts.push(csvLines(columns, format(records)))
      monitor.advance(records.length)
    }
    monitor.signal.throwIfAborted()
    await CSVUtils._download(`${filename}.csv`, ...parts)
  },
}

export default CSVUtils

/** The records in batches, and the columns. */
function prepareExport(
  layer: ExportedLayer,
  { datas, fromClient, outFields, filterExpression, query }: ExportOptions,
  monitor: ProgressMonitor,
): { data: AsyncIterable<Attributes[]>; outFields: FieldInfo[] } {
  const columns = (outFields?.length ? outFields : layer.fields) ?? []
  const isInPage = fromClient || layer.hasService === false || !layer.url
  const localRecords = datas?.length ? datas : isInPage ? attributesOf(layer.graphics) : null
  const where = filterExpression || layer.getDefinitionExpression?.() || '1=1'
  const data = localRecords
    ? inBatches(localRecords, monitor)
    : readAttributes(layer, { timeExtent: layer._time, ...query, where }, columns, monitor)
  return { data, outFields: columns }
}

async function* readAttributes(
  layer: ExportedLayer,
  baseQuery: Partial<Query>,
  columns: FieldInfo[],
  monitor: ProgressMonitor,
) {
  const names = columns.length ? columns.map(({ name }) => name) : ['*']
  const query = { ...baseQuery, outFields: fieldsToRead(names, layer), returnGeometry: false }
  const pages = readPages(layer.url!, query, monitor)
  for await (const { features } of pages) yield attributesOf(features)
  if (!pages.isComplete) monitor.reportIncomplete()
}

function attributesOf(graphics: { attributes: Attributes }[] = []): Attributes[] {
  return graphics.map(({ attributes }) => attributes)
}

/** Records with codes, subtypes, and dates in readable form. */
export function formatRecords(
  layer: ExportedLayer,
  records: Attributes[],
  outFields: FieldInfo[],
  options: ExportOptions,
): Attributes[] {
  const formatters = outFields.map((field) => createFormatter(field, layer, options))
  return records.map((record) =>
    Object.fromEntries(
      outFields.map(({ name }, index) => [name, formatters[index]!(record[name], record)] as const),
    ),
  )
}

type Formatter = (value: unknown, record: Attributes) => unknown

/** Returns a function that formats the values of a field. */
function createFormatter(field: FieldInfo, layer: ExportedLayer, options: ExportOptions): Formatter {
  const { name, type } = field
  const { typeIdField, types } = layer
  if (type === 'corvaneFieldTypeDate' && options.formatDate) {
    const info = options.popupInfo?.fieldInfos?.find(({ fieldName }) => fieldName === name)
    return (value) => fieldFormatter.getFormattedDate(value, info?.format ?? field.format)
  }
  // Names that belong to a subtype are always written, even without `formatCodedValue`.
  const fields = options.formatCodedValue ? [field] : []
  return (value, record) => getCodedValueName(record, name, { fields, typeIdField, types }) ?? value
}
