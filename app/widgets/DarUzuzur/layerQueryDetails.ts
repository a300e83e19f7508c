import createAreaTest from 'corvane/geometry/createAreaTest'
import Multipoint from 'corvane/geometry/Multipoint'
import type Point from 'corvane/geometry/Point'
import Polygon from 'corvane/geometry/Polygon'
import type Graphic from 'corvane/graphic'
import nextTask from 'corvane/layers/features/nextTask'
import readPages from 'corvane/layers/features/readPages'
import withLayerFieldNames from 'corvane/layers/withLayerFieldNames'
import type FeatureSet from 'corvane/tasks/FeatureSet'
import Query from 'corvane/tasks/query'
import type { EnrichLayer } from './DarUzuzurConfig'

interface Options {
  /** The number of points in each request. */
  batchSize: number
  /** The columns for the layer's fields, in the same order. */
  columns: string[]
  intersectField: string
  valueIn: string
}

/** Adds the attributes of a layer's areas to the points within them, and keeps track of the progress. */
export default class LayerQueryDetails {
  requestComplete = 0
  /** A point in two areas counts twice. */
  numberOfHits = 0
  /** False if the service has more areas than it returned. */
  hasAllAreas = true

  constructor(
    private layer: EnrichLayer,
    private points: Graphic[],
    private options: Options,
  ) {}

  isComplete(): boolean {
    return this.requestComplete === this.points.length
  }

  /** Looks up the points in batches. After a failure, the next call continues where it stopped. */
  async run(signal: AbortSignal, onProgress: () => void): Promise<void> {
    while (!this.isComplete()) {
      const start = this.requestComplete
      const batch = this.points.slice(start, start + this.options.batchSize)
      const areaPages: FeatureSet[] = []
      const pages = readPages(this.layer.url, createQuery(batch), { signal })
      for await (const page of pages) areaPages.push(page)
      signal.throwIfAborted()
      this.hasAllAreas &&= pages.isComplete
      for (const page of areaPages) this.apply(page, batch)
      this.requestComplete += batch.length
      onProgress()
      await nextTask()
    }
  }

  private apply({ features, fields }: FeatureSet, batch: Graphic[]): void {
    const { columns, intersectField, valueIn } = this.options
    const layer = withLayerFieldNames(this.layer, fields)
    const areas = features.flatMap(({ geometry, attributes }) =>
      geometry instanceof Polygon ? [{ contains: createAreaTest(geometry), attributes }] : [],
    )
    for (const point of batch) {
      const containingAreas = areas.filter(({ contains }) => contains(point.geometry as Point))
      for (const { attributes } of containingAreas) {
        for (const [index, column] of columns.entries()) {
          const value = attributes[layer.fields[index]!.fieldName]
          if (value != null && value !== '') point.attributes[column] = value
        }
      }
      if (containingAreas.length) point.setAttributes({ ...point.attributes, [intersectField]: valueIn })
      this.numberOfHits += containingAreas.length
    }
  }
}

function createQuery(batch: Graphic[]): Query {
  const { spatialReference } = batch[0]!.geometry!
  const geometry = new Multipoint(spatialReference)
  for (const point of batch) geometry.addPoint(point.geometry as Point)
  return new Query({
    geometry,
    outSpatialReference: spatialReference,
    outFields: ['*'],
    returnGeometry: true,
  })
}
