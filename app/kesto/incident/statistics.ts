import clipTo from 'corvane/geometry/clipTo'
import type Geometry from 'corvane/geometry/Geometry'
import { geodesicArea, geodesicLength } from 'corvane/geometry/geometryEngine'
import Polygon from 'corvane/geometry/Polygon'
import Polyline from 'corvane/geometry/Polyline'
import type { Unit } from 'corvane/geometry/unitCodes'
import type Graphic from 'corvane/graphic'
import { sanitizeLabel } from 'toolkit/html'
import { escapeHTML, type Markup } from 'toolkit/template'
import chosenItems from './chosenItems'
import type { DistanceUnit, Measure, TabConfig } from './IncidentConfig'
import type Source from './Source'

export interface Statistic {
  type: Measure
  field: string
  alias: Markup
}

/** The statistics of a tab, which combine all its layers. There is always at least the number of features. */
export function statisticsOf(tab: TabConfig, sources: Source[], count: string): Statistic[] {
  const isSame = (a: Statistic, b: Statistic) =>
    a.type === b.type && (a.field === b.field || /count|area|length/.test(a.type))
  const all: Statistic[] = []
  for (const source of sources) {
    const own = statisticsOfOne(tab, source)
    all.push(...own.filter((one) => !all.some((other) => isSame(one, other))))
  }
  const [{ layer }] = sources as [Source]
  return all.length ? all : [{ type: 'count', field: layer.objectIdField, alias: escapeHTML(count) }]
}

/** The selected statistics, or else the sums of all numeric fields in the pop-up or in the layer. */
function statisticsOfOne(tab: TabConfig, { layer, popupInfo }: Source): Statistic[] {
  const nameOf = (field: string) => layer.fields.find(({ name }) => name === field)?.alias || field
  const chosen = chosenItems(tab, layer).flatMap(({ type, expression: field, label }) =>
    type === 'out' ? [] : { type, field, alias: sanitizeLabel(label, nameOf(field)) },
  )
  if (chosen.length) return chosen
  const numbers = layer.fields.filter(
    ({ type, name }) => /Type(Double|Integer|SmallInteger)$/.test(type) && name !== layer.objectIdField,
  )
  const shown = popupInfo?.fieldInfos?.filter(({ visible }) => visible)
  return numbers.flatMap(({ name: field, alias }) => {
    const info = shown?.find(({ fieldName }) => fieldName === field)
    return shown && !info ? [] : { type: 'sum', field, alias: escapeHTML(info?.label || alias || field) }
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
  #sums: { sum: number; count: number; min: number; max: number }[]

  constructor(
    readonly statistics: Statistic[],
    area: Polygon,
    private units: { length: Unit; area: Unit },
  ) {
    this.#clip = clipTo(area)
    const { POSITIVE_INFINITY: most, NEGATIVE_INFINITY: least } = Number
    this.#sums = statistics.map(() => ({ sum: 0, count: 0, min: most, max: least }))
  }

  add(features: Graphic[]): void {
    this.features.push(...features)
    for (const [index, statistic] of this.statistics.entries()) {
      const total = this.#sums[index]!
      for (const feature of features) {
        const value = this.#valueOf(feature, statistic)
        if (value === null) continue
        total.sum += value
        total.count++
        total.min = Math.min(total.min, value)
        total.max = Math.max(total.max, value)
      }
    }
  }

  /** Sorts the features by the last minimum or maximum among the statistics, because users want to see these first. */
  order(): void {
    const order = this.statistics.findLast(({ type }) => type === 'min' || type === 'max')
    if (order) this.features.sort(by(order))
  }

  /** The results, in the order of the statistics. 0 if there are no values. */
  values(): number[] {
    return this.statistics.map(({ type }, index) => {
      const { sum, count, min, max } = this.#sums[index]!
      if (!count) return 0
      return { avg: sum / count, min, max, count, sum, area: sum, length: sum }[type]
    })
  }

  #valueOf({ attributes, geometry }: Graphic, { type, field }: Statistic): number | null {
    if (type === 'count') return 1
    if (type === 'area' || type === 'length') {
      const part = geometry && this.#clip(geometry)
      const isArea = part instanceof Polygon
      if (type === 'area') return isArea ? geodesicArea(part, this.units.area) : null
      return isArea || part instanceof Polyline ? geodesicLength(part, this.units.length) : null
    }
    const value = attributes[field]
    return typeof value === 'number' ? value : null
  }
}

function by({ type, field }: Statistic): (a: Graphic, b: Graphic) => number {
  const direction = type === 'max' ? -1 : 1
  const value = ({ attributes }: Graphic) => (attributes[field] as number | null) ?? 0
  return (a, b) => direction * (value(a) - value(b))
}
