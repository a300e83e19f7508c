import type Geometry from '../../geometry/Geometry'
import type { PolygonJSON, Position } from '../../geometry/Geometry'
import Polygon from '../../geometry/Polygon'
import type SpatialReference from '../../SpatialReference'

export type FieldValue = string | number | null | undefined

interface AttributeFilter<Value> {
  fieldName: string
  fieldValue: Value
}
interface Range {
  minFieldValue: FieldValue
  maxFieldValue: FieldValue
}
interface SpatialFilter {
  rings: Position[][]
  spatialReference: SpatialReference
}

/** A filter that the service has applied, according to its response. */
interface AppliedFilter {
  spatialFilter?: PolygonJSON[]
  singleAttributeFilter?: AttributeFilter<FieldValue>[]
  listAttributeFilter?: AttributeFilter<FieldValue[]>[]
  rangeAttributeFilter?: { fieldName: string; minValue: FieldValue; maxValue: FieldValue }[]
}

/** Selects reports by the values of their fields and by their location. */
export default class ReviewerFilters {
  readonly declaredClass = 'corvane.tasks.vettra.ReviewerFilters'
  singleAttributeFilters: AttributeFilter<FieldValue>[] = []
  listAttributeFilters: AttributeFilter<FieldValue[]>[] = []
  rangeAttributeFilters: AttributeFilter<Range>[] = []
  spatialFilters: SpatialFilter[] = []

  /** Selects reports with one value, or with any of several. */
  addAttributeFilter(fieldName: string, fieldValue: FieldValue | FieldValue[]): void {
    if (Array.isArray(fieldValue) && fieldValue.length > 1)
      this.listAttributeFilters.push({ fieldName, fieldValue })
    else this.singleAttributeFilters.push({ fieldName, fieldValue: [fieldValue].flat()[0] })
  }

  addRangeFilter(fieldName: string, minFieldValue: FieldValue, maxFieldValue: FieldValue): void {
    this.rangeAttributeFilters.push({ fieldName, fieldValue: { minFieldValue, maxFieldValue } })
  }

  /** Only polygons enclose an area, so other geometries are ignored. */
  addSpatialFilter(
    geometry: Geometry | Pick<Polygon, 'rings' | 'spatialReference'> | null | undefined,
  ): void {
    if (!geometry || !('rings' in geometry) || !geometry.spatialReference) return
    const { rings, spatialReference } = geometry as Polygon
    this.spatialFilters.push({ rings, spatialReference })
  }

  /** The filters as JSON text for the service's operations; empty if there are none. */
  toJSON(): string {
    const kinds = {
      singleAttributeFilter: this.singleAttributeFilters,
      listAttributeFilter: this.listAttributeFilters,
      rangeAttributeFilter: this.rangeAttributeFilters,
      spatialFilter: this.spatialFilters.map(({ rings, spatialReference }) => ({
        rings,
        spatialReference: spatialReference.toJson(),
      })),
    }
    const filtersArray = Object.entries(kinds)
      .filter(([, list]) => list.length)
      .map(([kind, list]) => ({ [kind]: list }))
    return filtersArray.length ? JSON.stringify({ filtersArray }) : ''
  }

  getCount(): number {
    const { singleAttributeFilters, listAttributeFilters, rangeAttributeFilters, spatialFilters } = this
    return [singleAttributeFilters, listAttributeFilters, rangeAttributeFilters, spatialFilters].flat().length
  }

  /** Adds copies of another set's filters, and returns how many there are. */
  addReviewerFilters(filters: ReviewerFilters | null | undefined): number {
    if (!filters) return 0
    for (const { fieldName, fieldValue } of [
      ...filters.singleAttributeFilters,
      ...filters.listAttributeFilters,
    ]) {
      this.addAttributeFilter(fieldName, fieldValue)
    }
    for (const { fieldName, fieldValue } of filters.rangeAttributeFilters)
      this.addRangeFilter(fieldName, fieldValue.minFieldValue, fieldValue.maxFieldValue)
    for (const filter of filters.spatialFilters) this.addSpatialFilter(filter)
    return filters.getCount()
  }

  /** Adds the filters in a response of the dashboard. */
  createFromJsonObject({ filters }: { filters?: unknown }): void {
    if (!Array.isArray(filters)) return
    for (const filter of filters as AppliedFilter[]) {
      const { spatialFilter, singleAttributeFilter, listAttributeFilter, rangeAttributeFilter } = filter
      if (spatialFilter) for (const polygon of spatialFilter) this.addSpatialFilter(new Polygon(polygon))
      else if (singleAttributeFilter ?? listAttributeFilter) {
        for (const { fieldName, fieldValue } of singleAttributeFilter ?? listAttributeFilter!)
          this.addAttributeFilter(fieldName, fieldValue)
      } else {
        for (const { fieldName, minValue, maxValue } of rangeAttributeFilter ?? [])
          this.addRangeFilter(fieldName, minValue, maxValue)
      }
    }
  }
}
