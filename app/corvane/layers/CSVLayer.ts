import type { Column } from 'rules/tables/readColumns'
import { webPageMessage } from '../io/readResponse'
import request, { ServiceError } from '../request'
import { withoutQuery } from '../urlUtils'
import readCsv, { type CsvDescription } from './csv/readCsv'
import readText from './csv/readText'
import FeatureLayer, { type FeatureLayerOptions } from './FeatureLayer'
import type { FeatureCollectionJSON } from './features/description'

export interface CSVLayerOptions extends FeatureLayerOptions, CsvDescription {}

/** The points in a CSV file with columns for latitude and longitude. */
export default class CSVLayer extends FeatureLayer {
  override readonly declaredClass: string = 'corvane.layers.CSVLayer'
  override readonly isFile = true
  declare url: string
  #description: CsvDescription
  /** The column formats that the first load found. Later loads keep them. */
  #columns: Map<string, Column>
  #refreshId = 0

  constructor(url: string, options: CSVLayerOptions = {}) {
    const columns = new Map<string, Column>()
    super(loadCsv(url, options, columns), options, url)
    this.#description = options
    this.#columns = columns
  }

  /** Reads the file again. The old features stay until the new ones have loaded. */
  override refresh(): void {
    if (this.loaded) void this.#reload(++this.#refreshId)
  }

  protected override requestRedraw(): void {
    this.refresh()
  }

  async #reload(refreshId: number): Promise<void> {
    this.onUpdateStart()
    let failure: Error | undefined
    try {
      const collection = await loadCsv(this.url, this.#description, this.#columns)
      if (refreshId === this.#refreshId) {
        this.clear()
        this.addFeatures(collection)
        this.onRefresh()
      }
    } catch (error) {
      failure = error as Error
    }
    if (refreshId === this.#refreshId) this._setDrawingResult(failure)
    this.onUpdateEnd(failure)
  }
}

async function loadCsv(
  url: string,
  description: CsvDescription,
  columns: Map<string, Column>,
): Promise<FeatureCollectionJSON> {
  const bytes = await request<ArrayBuffer>({ url, handleAs: 'arraybuffer' })
  const text = readText(bytes, undefined, getColumnNames(description))
  if (/^\s*<(!doctype|html|\?xml)/i.test(text)) throw new ServiceError(webPageMessage)
  const collection = readCsv(text, description, columns)
  const { features = [] } = collection.featureSet ?? {}
  const rows = features.flatMap(({ geometry }, index) => (geometry ? [] : index + 2))
  if (rows.length)
    console.warn(
      `${withoutQuery(url)}: ${rows.length} records without a location, the first in row ${rows[0]}.`,
    )
  return collection
}

/** The column names that the map specifies. They show which encoding the file has, whatever the user's language. */
function getColumnNames({ locationInfo, layerDefinition }: CsvDescription): string[] {
  const { latitudeFieldName, longitudeFieldName } = locationInfo ?? {}
  const names = [
    latitudeFieldName,
    longitudeFieldName,
    ...(layerDefinition?.fields ?? []).map(({ name }) => name),
  ]
  return names.filter((name) => name !== undefined)
}
