import type { PopupInfo } from 'corvane/controls/popup/PopupInfo'
import type Polygon from 'corvane/geometry/Polygon'
import type Graphic from 'corvane/graphic'
import type FeatureLayer from 'corvane/layers/FeatureLayer'
import nextTask from 'corvane/layers/features/nextTask'
import { readShownFeatures } from 'corvane/layers/features/shownFeatures'
import type Query from 'corvane/tasks/query'
import type LayerInfo from '../LayerInfos/LayerInfo'

/** How long measuring a batch may block the page, in milliseconds. */
const maxBatchTime = 10

/** A layer of a tab, for queries. */
export default class Source {
  /** Whether the service has returned all records so far. */
  isComplete = true

  /** Returns null for a layer that can't be queried. Fails if the layer can't be loaded. */
  static async open(info: LayerInfo): Promise<Source | null> {
    const layer = (await info.getLayerObject()) as FeatureLayer | null
    if (!layer) throw new Error(`There is no layer "${info.id}".`)
    return 'queryFeatures' in layer ? new Source(info, layer) : null
  }

  private constructor(
    readonly info: LayerInfo,
    readonly layer: FeatureLayer,
  ) {}

  get popupInfo(): PopupInfo | null {
    return this.info.getPopupInfo() as PopupInfo | null
  }

  /** The names of the selected fields, or else of those in the pop-up, or else of all. */
  fieldsToShow(selected: string[]): string[] {
    const popupFields = this.popupInfo?.fieldInfos
      ?.filter(({ visible }) => visible)
      .map((info) => info.fieldName)
    return this.existingFields(
      selected.length ? selected : (popupFields ?? this.layer.fields.map(({ name }) => name)),
    )
  }

  /** Removes duplicates and fields that the layer doesn't have, because the service would refuse the query. */
  existingFields(names: string[]): string[] {
    return [...new Set(names)].filter((name) => this.layer.fields.some((field) => field.name === name))
  }

  /**
   * Reads all features in an area that the map shows of the layer. The batches are small enough to keep the page
   * responsive while they are measured, because some features are points, and others whole countries.
   */
  async *read(area: Polygon, query: Partial<Query>, signal: AbortSignal): AsyncGenerator<Graphic[]> {
    const spatialQuery = { geometry: area, outSpatialReference: area.spatialReference }
    let batchSize = 1
    const pages = readShownFeatures(this.layer, { ...query, ...spatialQuery }, { signal, concurrency: 1 })
    for await (const page of pages)
      for (let offset = 0; offset < page.length; ) {
        await nextTask()
        signal.throwIfAborted()
        const startedAt = performance.now()
        yield page.slice(offset, offset + batchSize)
        offset += batchSize
        const speedFactor = maxBatchTime / Math.max(0.1, performance.now() - startedAt)
        batchSize = Math.max(1, Math.round(batchSize * Math.min(2, speedFactor)))
      }
    this.isComplete &&= pages.isComplete
  }
}
