import readPages from 'corvane/layers/features/readPages'
import type { SubType, ValueFormat } from 'corvane/layers/fieldText'
import type { CancellablePromise } from 'corvane/request'
import type TimeExtent from 'corvane/TimeExtent'
import type Query from 'corvane/tasks/query'
import codeName, { fieldsToRead } from 'rules/fields/codeName'
import { type Column, csvHead, csvLines } from './export/csv'
import runExport, { type Course, inParts, inSilence } from './export/runExport'
import saveFile from './export/saveFile'
import fieldFormatter from './utils/fieldFormatter'
import type { FieldInfo } from './utils/fields'

type Attributes = Record<string, unknown>

/** A feature layer, or whatever describes one. */
export interface ExportedLayer {
  url?: string | null
  /** False for a layer whose features the page holds, whatever file they came from. */
  isServed?: boolean
  fields?: FieldInfo[] | null
  graphics?: { attributes: Attributes }[]
  getDefinitionExpression?(): string | null | undefined
  /** The time whose records the map shows of it. */
  _time?: TimeExtent | null
  objectIdField?: string | null
  typeIdField?: string | null
  types?: SubType[] | null
}

export interface ExportOptions {
  /** The records; without any they are the layer's. */
  datas?: Attributes[] | null
  /** The layer's graphics in the page instead of all that its service has. */
  fromClient?: boolean
  outFields?: FieldInfo[] | null
  filterExpression?: string | null
  /** What else the layer's records are limited or ordered by. */
  query?: Partial<Query>
  formatDate?: boolean
  formatCodedValue?: boolean
  /** Numbers are always written plainly, so that they stay numbers. */
  formatNumber?: boolean
  popupInfo?: { fieldInfos?: { fieldName: string; format?: ValueFormat | null }[] | null } | null
}

/** Tables as files of comma-separated values. */
const CSVUtils = {
  /** Writes records under the names of the columns. Who doesn't wait for the file needn't: the user is told. */
  exportCSV(filename: string, datas: Attributes[], columns: Column[]): CancellablePromise<void> {
    return runExport(`${filename}.csv`, (course) =>
      CSVUtils._write(filename, columns, inParts(datas, course), course),
    )
  },

  /** Writes given records, or the layer's, with codes, sub-types and dates as people read them. */
  exportCSVFromFeatureLayer(
    filename: string,
    layer: ExportedLayer,
    options: ExportOptions = {},
  ): CancellablePromise<void> {
    return runExport(`${filename}.csv`, (course) => {
      const { data, outFields } = partsOf(layer, options, course)
      return CSVUtils._write(filename, outFields, data, course, (records) =>
        readable(layer, records, outFields, options),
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
    const { data, outFields } = partsOf(layer, options, inSilence)
    const all: Attributes[] = []
    for await (const records of data) for (const record of records) all.push(record)
    return { data: all, outFields }
  },

  /** As people read them, by the columns' titles; of columns with one title the last counts. */
  _formattedData(
    layer: ExportedLayer,
    records: Attributes[],
    outFields: FieldInfo[],
    options: ExportOptions = {},
  ): { datas: Attributes[]; columns: string[] } {
    const titles = outFields.map(({ name, alias }) => [alias || name, name] as const)
    const datas = readable(layer, records, outFields, options).map((record) =>
      Object.fromEntries(titles.map(([title, name]) => [title, record[name]])),
    )
    return { datas, columns: titles.map(([title]) => title) }
  },

  async _createCSVStr(datas: Attributes[], columns: Column[]): Promise<string> {
    return csvHead(columns) + csvLines(columns, datas)
  },

  async _download(fileName: string, ...text: string[]): Promise<void> {
    // Spreadsheets take the text for UTF-8 only with the mark in front.
    saveFile(fileName, ['\uFEFF', ...text], 'text/csv')
  },

  /** Builds the text part by part, so that a long table neither fills the memory nor holds up the page. */
  async _write(
    filename: string,
    columns: Column[],
    data: AsyncIterable<Attributes[]>,
    course: Course,
    format = (records: Attributes[]) => records,
  ): Promise<void> {
    const parts = [csvHead(columns)]
    for await (const records of data) {
      parts.push(csvLines(columns, format(records)))
      course.advance(records.length)
    }
    course.signal.throwIfAborted()
    await CSVUtils._download(`${filename}.csv`, ...parts)
  },
}

export default CSVUtils

/** The records, part after part, and the columns. */
function partsOf(
  layer: ExportedLayer,
  { datas, fromClient, outFields, filterExpression, query }: ExportOptions,
  course: Course,
): { data: AsyncIterable<Attributes[]>; outFields: FieldInfo[] } {
  const columns = (outFields?.length ? outFields : layer.fields) ?? []
  const isInPage = fromClient || layer.isServed === false || !layer.url
  const known = datas?.length ? datas : isInPage ? attributesOf(layer.graphics) : null
  const where = filterExpression || layer.getDefinitionExpression?.() || '1=1'
  const data = known
    ? inParts(known, course)
    : readAttributes(layer, { timeExtent: layer._time, ...query, where }, columns, course)
  return { data, outFields: columns }
}

async function* readAttributes(
  layer: ExportedLayer,
  which: Partial<Query>,
  columns: FieldInfo[],
  course: Course,
) {
  const names = columns.length ? columns.map(({ name }) => name) : ['*']
  const query = { ...which, outFields: fieldsToRead(names, layer), returnGeometry: false }
  const pages = readPages(layer.url!, query, course)
  for await (const { features } of pages) yield attributesOf(features)
  if (!pages.isWhole) course.lack()
}

function attributesOf(graphics: { attributes: Attributes }[] = []): Attributes[] {
  return graphics.map(({ attributes }) => attributes)
}

/** With codes, sub-types and dates as people read them. */
function readable(
  layer: ExportedLayer,
  records: Attributes[],
  outFields: FieldInfo[],
  options: ExportOptions,
): Attributes[] {
  const formats = outFields.map((field) => formatOf(field, layer, options))
  return records.map((record) =>
    Object.fromEntries(
      outFields.map(({ name }, index) => [name, formats[index]!(record[name], record)] as const),
    ),
  )
}

type Format = (value: unknown, record: Attributes) => unknown

/** How the values of a field are written. */
function formatOf(field: FieldInfo, layer: ExportedLayer, options: ExportOptions): Format {
  const { name, type } = field
  const { typeIdField, types } = layer
  if (type === 'corvaneFieldTypeDate' && options.formatDate) {
    const info = options.popupInfo?.fieldInfos?.find(({ fieldName }) => fieldName === name)
    return (value) => fieldFormatter.getFormattedDate(value, info?.format ?? field.format)
  }
  // A sub-type's names are written whatever is asked for.
  const fields = options.formatCodedValue ? [field] : []
  return (value, record) => codeName(record, name, { fields, typeIdField, types }) ?? value
}
