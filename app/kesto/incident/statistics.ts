/*
 * Decides which figures a tab shows, and adds them up over features that arrive in batches.
 * statisticsOf makes one list of statistics from the tab and its layers; Totals keeps a running
 * total for each of them at the same index, which add updates and values reads in that order.
 * Areas and lengths are measured on clipped geometries, while counts and attribute values take a
 * feature as a whole.
 */
import createClipper from 'corvane/geometry/createClipper'
import type Geometry from 'corvane/geometry/Geometry'
import { geodesicArea, geodesicLength } from 'corvane/geometry/geometryEngine'
import Polygon from 'corvane/geometry/Polygon'
import Polyline from 'corvane/geometry/Polyline'
import type { Unit } from 'corvane/geometry/unitCodes'
import type Graphic from 'corvane/graphic'
import { sanitizeLabel } from 'toolkit/html'
import { escapeHTML, type Markup } from 'toolkit/template'
import getSelectedItems from './getSelectedItems'
import type { DistanceUnit, Measure, TabConfig } from './IncidentConfig'
import type Source from './Source'

/**
 * The field matters only for measures that read an attribute; count, area and length ignore it.
 * The alias is already markup, so escaping it again would show the entities to users.
 */
export interface Statistic {
  type: Measure
  field: string
  alias: Markup
}

/** The statistics of a tab, which combine all its layers. There is always at least the number of features. */
export function statisticsOf(tab: TabConfig, sources: Source[], count: string): Statistic[] {
  // Counts, areas and lengths are the same whatever their field, so those of several layers merge
  // into one. Sums merge only if the field matches, too. The label of the earlier layer stays.
  const isSame = (a: Statistic, b: Statistic) =>
    a.type === b.type && (a.field === b.field || /count|area|length/.test(a.type))
  const all: Statistic[] = []
  for (const source of sources) {
    const sourceStatistics = statisticsOfSource(tab, source)
    all.push(...sourceStatistics.filter((statistic) => !all.some((other) => isSame(statistic, other))))
  }
  // The fallback needs a first source; an empty list would throw here.
  const [{ layer }] = sources as [Source]
  return all.length ? all : [{ type: 'count', field: layer.objectIdField, alias: escapeHTML(count) }]
}

/** The selected statistics, or else the sums of all numeric fields in the pop-up or in the layer. */
function statisticsOfSource(tab: TabConfig, { layer, popupInfo }: Source): Statistic[] {
  const nameOf = (field: string) => layer.fields.find(({ name }) => name === field)?.alias || field
  // Items of the type "out" are no measures and are left out. If only those are selected, the
  // numeric fields below are used.
  const selected = getSelectedItems(tab, layer).flatMap(({ type, expression: field, label }) =>
    type === 'out' ? [] : { type, field, alias: sanitizeLabel(label, nameOf(field)) },
  )
  if (selected.length) return selected
  // Object IDs are numbers, too, but their sum would mean nothing.
  const numericFields = layer.fields.filter(
    ({ type, name }) => /Type(Double|Integer|SmallInteger)$/.test(type) && name !== layer.objectIdField,
  )
  // Undefined without field infos, and then all numeric fields count. If there are infos but none
  // is visible, the list is empty and rules out every field, so that statisticsOf falls back to
  // the count.
  const visibleFields = popupInfo?.fieldInfos?.filter(({ visible }) => visible)
  return numericFields.flatMap(({ name: field, alias }) => {
    const info = visibleFields?.find(({ fieldName }) => fieldName === field)
    return visibleFields && !info
      ? []
      : { type: 'sum', field, alias: escapeHTML(info?.label || alias || field) }
  })
}

export const squareUnits: Record<DistanceUnit, number> = {
  miles: 109413,
  kilometers: 109414,
  feet: 109405,
  meters: 109404,
  yards: 109442,
  nauticalMiles: 109409,
}

/** Adds up features while they load. */
export default class Totals {
  features: Graphic[] = []
  #clip: (geometry: Geometry) => Geometry | null
  /** The totals for each statistic. Null values don't count. */
  #totals: { sum: number; count: number; min: number; max: number }[]

  constructor(
    readonly statistics: Statistic[],
    area: Polygon,
    private units: { length: Unit; area: Unit },
  ) {
    this.#clip = createClipper(area)
    const { POSITIVE_INFINITY: infinity, NEGATIVE_INFINITY: negativeInfinity } = Number
    // The infinities make the first value replace both limits.
    this.#totals = statistics.map(() => ({ sum: 0, count: 0, min: infinity, max: negativeInfinity }))
  }

  add(features: Graphic[]): void {
    this.features.push(...features)
    for (const [index, statistic] of this.statistics.entries()) {
      const total = this.#totals[index]!
      for (const feature of features) {
        const value = this.#valueOf(feature, statistic)
        // Skipping nulls keeps them out of the average: 4, null and 8 give 12 / 2 = 6, not 4.
        if (value === null) continue
        total.sum += value
        total.count++
        total.min = Math.min(total.min, value)
        total.max = Math.max(total.max, value)
      }
    }
  }

  /** Sorts the features by the last minimum or maximum among the statistics, because users want to see these first. */
  sortFeatures(): void {
    // Features added after sorting stand unsorted at the end, so this has to follow the last call
    // of add.
    const criterion = this.statistics.findLast(({ type }) => type === 'min' || type === 'max')
    if (criterion) this.features.sort(compareBy(criterion))
  }

  /** The results, in the order of the statistics. 0 if there are no values. */
  values(): number[] {
    return this.statistics.map(({ type }, index) => {
      const { sum, count, min, max } = this.#totals[index]!
      // Without this, an average would be 0 / 0, and a minimum or maximum infinite.
      if (!count) return 0
      return { avg: sum / count, min, max, count, sum, area: sum, length: sum }[type]
    })
  }

  #valueOf({ attributes, geometry }: Graphic, { type, field }: Statistic): number | null {
    if (type === 'count') return 1
    if (type === 'area' || type === 'length') {
      // Without a geometry, or if nothing of it is left after clipping, neither check below
      // matches and the feature doesn't count.
      const clipped = geometry && this.#clip(geometry)
      const isArea = clipped instanceof Polygon
      if (type === 'area') return isArea ? geodesicArea(clipped, this.units.area) : null
      return isArea || clipped instanceof Polyline ? geodesicLength(clipped, this.units.length) : null
    }
    const value = attributes[field]
    return typeof value === 'number' ? value : null
  }
}

function compareBy({ type, field }: Statistic): (a: Graphic, b: Graphic) => number {
  const direction = type === 'max' ? -1 : 1
  // Missing values rank as 0: sorted by a maximum, 3, null and -2 stay in this order.
  const getValue = ({ attributes }: Graphic) => (attributes[field] as number | null) ?? 0
  return (a, b) => direction * (getValue(a) - getValue(b))
}
