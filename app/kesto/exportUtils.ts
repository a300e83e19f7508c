import { load, project } from 'corvane/geometry/projection'
import SpatialReference from 'corvane/SpatialReference'
import type FeatureSet from 'corvane/tasks/FeatureSet'
import { formatRecords } from './CSVUtils'
import { type Column, csvHeader, csvLines } from './export/csv'
import readAll from './export/readAll'
import runExport, { inBatches, type ProgressMonitor, silentMonitor } from './export/runExport'
import saveFile from './export/saveFile'
import { corvaneConverter } from './jsonConverters'
import type { FieldInfo } from './utils/fields'

const formats = {
  CSV: { suffix: '.csv', label: 'toCSV' },
  FeatureSet: { suffix: '.json', label: 'toFeatureCollection' },
  GeoJSON: { suffix: '.geojson', label: 'toGeoJSON' },
} as const

export type ExportFormat = keyof typeof formats

/** Returns the text of a file, or null if there is nothing to write in this format. */
type Writer = (monitor: ProgressMonitor) => Promise<string | null>

export interface ExportTable {
  fields: Column[]
  datas: Record<string, unknown>[]
}

interface SourceOptions<Data> {
  data?: Data | null
  /** Without its suffix. */
  filename: string
  /** The layer or table to read at every export if there is no `data`. */
  url?: string | null
}

export type DataSourceOptions =
  ({ type: 'table' } & SourceOptions<ExportTable>) | ({ type: 'FeatureSet' } & SourceOptions<FeatureSet>)

/** Data to export, and the formats that it can be written in. */
export abstract class ExportDataSource {
  filename: string
  suffix = '.txt'
  format?: ExportFormat
  nls = kestoNls.exportTo
  protected abstract writers: Partial<Record<ExportFormat, Writer>>

  constructor({ filename }: { filename: string }) {
    this.filename = filename
  }

  getSupportExportFormats(): { value: ExportFormat; label: string }[] {
    return (Object.keys(this.writers) as ExportFormat[]).map((value) => ({
      value,
      label: this.nls[formats[value].label] ?? value,
    }))
  }

  setFormat(format: ExportFormat): void {
    this.format = format
  }

  getExportString(monitor = silentMonitor): Promise<string | null> {
    const write = this.selectWriter()
    return write ? write(monitor) : Promise.resolve('')
  }

  /**
   * Downloads the data as a file. Its name is set before the service is queried, because the user may select another
   * format in the meantime.
   */
  download(): void {
    this.selectWriter()
    const fileName = this.filename + this.suffix
    runExport(fileName, async (monitor) => {
      const text = await this.getExportString(monitor)
      monitor.signal.throwIfAborted()
      if (text === null) return
      // Spreadsheets recognize UTF-8 only by a byte order mark, but other programs can't handle it.
      const content = fileName.endsWith('.csv') ? text.replace(/^\uFEFF?/, '\uFEFF') : text
      saveFile(fileName, [content], 'text/plain;charset=utf-8')
    })
  }

  private selectWriter(): Writer | undefined {
    const write = this.format && this.writers[this.format]
    if (write) this.suffix = formats[this.format!].suffix
    return write
  }
}

class FeatureSetDataSource extends ExportDataSource {
  featureSet: FeatureSet | null
  url: string | null
  protected writers = {
    CSV: this.createWriter((set) => this._createCSVFromFeatureSet(set)),
    FeatureSet: this.createWriter((set) => JSON.stringify(set.toJson())),
    GeoJSON: this.createWriter(writeGeoJson),
  }

  constructor(options: SourceOptions<FeatureSet>) {
    super(options)
    this.featureSet = options.data ?? null
    this.url = options.url ?? null
  }

  async _getFeatureSet(monitor: ProgressMonitor): Promise<FeatureSet | null> {
    return this.featureSet ?? (this.url ? readAll(this.url, { returnGeometry: true }, monitor) : null)
  }

  /** The columns have the fields' aliases as titles, or their names if there are no aliases. */
  _createCSVFromFeatureSet({ features, fieldAliases, fields }: FeatureSet): string | null {
    const aliased = Object.keys(fieldAliases ?? {})
    const names = aliased.length ? aliased : Object.keys(features[0]?.attributes ?? {})
    if (!names.length) return null
    const columns = names.map((name) => ({
      ...fields?.find((field) => field.name === name),
      name,
      alias: fieldAliases?.[name],
    }))
    return toCSV({ fields: columns, datas: features.map(({ attributes }) => attributes) })
  }

  private createWriter(
    write: (set: FeatureSet, monitor: ProgressMonitor) => string | null | Promise<string>,
  ): Writer {
    return async (monitor) => {
      const set = await this._getFeatureSet(monitor)
      return set ? write(set, monitor) : ''
    }
  }
}

class TableDataSource extends ExportDataSource {
  table: ExportTable | null
  url: string | null
  protected writers = {
    CSV: async (monitor: ProgressMonitor) => {
      const table = await this._getTableData(monitor)
      return table ? `\uFEFF${toCSV(table)}` : ''
    },
  }

  constructor(options: SourceOptions<ExportTable>) {
    super(options)
    this.table = options.data ?? null
    this.url = options.url ?? null
  }

  async _getTableData(monitor: ProgressMonitor): Promise<ExportTable | null> {
    if (this.table || !this.url) return this.table
    const { fields, features } = await readAll(this.url, {}, monitor)
    return { fields: (fields ?? []) as Column[], datas: features.map(({ attributes }) => attributes) }
  }
}

/** Creates data sources for exports. */
export default {
  TYPE_TABLE: 'table',
  TYPE_FEATURESET: 'FeatureSet',
  FORMAT_CSV: 'CSV',
  FORMAT_FEATURESET: 'FeatureSet',
  FORMAT_GEOJSON: 'GeoJSON',

  /** Returns null for an unknown type. */
  createDataSource(options: DataSourceOptions): ExportDataSource | null {
    if (options.type === 'table') return new TableDataSource(options)
    return options.type === 'FeatureSet' ? new FeatureSetDataSource(options) : null
  },
} as const

/** Dates and codes are written in readable form: spreadsheets can't convert milliseconds to dates. */
function toCSV({ fields, datas }: ExportTable): string {
  const fieldInfos = fields.map((field) =>
    typeof field === 'string' ? { name: field } : field,
  ) as FieldInfo[]
  const records = formatRecords({}, datas, fieldInfos, { formatDate: true, formatCodedValue: true })
  return csvHeader(fields) + csvLines(fields, records)
}

/** GeoJSON uses longitudes and latitudes. Long sets are written in batches, so that the page stays responsive. */
async function writeGeoJson({ features }: FeatureSet, monitor: ProgressMonitor): Promise<string> {
  await load(...new Set(features.flatMap(({ geometry }) => geometry?.spatialReference ?? [])))
  const { toGeoJson } = corvaneConverter()
  const wgs84 = new SpatialReference(4326)
  const texts: string[] = []
  for await (const batch of inBatches(features, monitor)) {
    for (const { geometry, attributes } of batch) {
      const json = geometry && project(geometry, wgs84).toJson()
      texts.push(JSON.stringify(toGeoJson({ geometry: json, attributes })))
    }
  }
  return `{"type":"FeatureCollection","features":[${texts.join(',')}]}`
}
