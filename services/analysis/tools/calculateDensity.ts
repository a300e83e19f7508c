import { quote } from '../../database/columns'
import ServiceFault from '../../ServiceFault'
import { numberField } from '../fields'
import { usualRadius, type Weighted } from '../kernelDensity'
import {
  areaUnits,
  dimensionOf,
  lengthUnits,
  metresIn,
  readDistances,
  squareMetresIn,
  toGeography,
} from '../places'
import { wordsOf } from '../summarize'
import { areasOf, besides, classInputs, type Extent, extentOf, gridOver } from '../surface'
import tool, { layer } from '../tool'

/** Lines are divided into pieces no longer than the extent's diagonal divided by this. */
const pieces = 2000

export default tool({
  label: 'Calculate Density',
  description:
    'Calculates how much there is per unit of area: the number of points, the values of a field or the length of lines.',
  inputs: {
    inputLayer: layer('Points or lines'),
    field: { label: 'Field to weight by', dataType: 'GPString', optional: true },
    radius: { label: 'Search distance', dataType: 'GPDouble', optional: true },
    radiusUnits: { label: 'Units', dataType: 'GPString', value: 'Kilometers', choices: lengthUnits },
    cellSize: { label: 'Cell size, in the same units', dataType: 'GPDouble', optional: true },
    areaUnits: {
      label: 'Area unit for density',
      dataType: 'GPString',
      value: 'SquareKilometers',
      choices: areaUnits,
    },
    boundingPolygonLayer: { ...layer('Limit to these areas'), optional: true },
    ...classInputs,
  },
  outputs: { resultLayer: 'Density' },
  async run(values, work) {
    const input = await work.read(values.inputLayer, 'inputLayer')
    const dimension = dimensionOf(input)
    if (dimension === 3) throw new ServiceFault(400, `"${input.name}" has neither points nor lines.`)
    const bounds = values.boundingPolygonLayer
      ? await work.read(values.boundingPolygonLayer, 'boundingPolygonLayer')
      : undefined
    const weight = values.field
      ? `coalesce(${quote(numberField(input, values.field, 'field').name)}::float8, 0)`
      : '1'
    const extent = await extentOf(work, input)
    const step = Math.max(1, Math.hypot(extent.xmax - extent.xmin, extent.ymax - extent.ymin) / pieces)
    const places =
      dimension === 1
        ? `SELECT (ST_Dump(shape)).geom AS place, ${weight} AS weight FROM part`
        : `SELECT ST_Centroid(piece) AS place, weight * ST_Length(${toGeography('piece')}) / 1000 AS weight
          FROM (SELECT (ST_DumpSegments(ST_Segmentize(shape, ${step}))).geom AS piece, ${weight} AS weight FROM part) AS pieces`
    const found = await work.select<Weighted & Record<string, unknown>>(
      input,
      `SELECT ST_X(place) AS x, ST_Y(place) AS y, weight::float8 AS weight, cosh(ST_Y(place) / 6378137) AS stretch FROM (${places}) AS places WHERE place IS NOT NULL`,
    )
    const pointsAround = ({ xmin, xmax }: Extent) =>
      found.map((point) => ({ ...point, x: besides((xmin + xmax) / 2, point.x) }))
    const points = pointsAround(extent)
    if (!points.length) throw new ServiceFault(400, `"${input.name}" has nothing to count.`)
    const [x, y] = (['x', 'y'] as const).map(
      (axis) => points.reduce((sum, one) => sum + one[axis], 0) / points.length,
    )
    const usual = () => usualRadius(points.map((one) => Math.hypot(one.x - x, one.y - y) / one.stretch))
    const radius = values.radius
      ? readDistances([values.radius], values.radiusUnits)[0]
      : Math.max(1, usual())
    work.run.say(`The search distance is ${(radius / 1000).toLocaleString('en')} km.`)
    const stretch = Math.max(...[extent.ymin, extent.ymax].map((edge) => Math.cosh(edge / 6378137)))
    const cell = values.cellSize && values.cellSize * metresIn(values.radiusUnits) * Math.cosh(y / 6378137)
    const limits = bounds ? await extentOf(work, bounds) : extent
    const grid = gridOver(limits, bounds ? 0 : radius * stretch, cell || undefined)
    const density = await work.compare('densityOf', grid, pointsAround(limits), radius)
    const unit = squareMetresIn(values.areaUnits)
    const scaled = density.map((value) => value * unit)
    const what = dimension === 2 ? 'Kilometers' : values.field || 'Points'
    const label = `${what} per ${wordsOf(values.areaUnits).replace(/s$/, '')}`
    const name = `Density of ${input.name}`
    const { classificationType, numClasses } = values
    return {
      resultLayer: await areasOf(work, grid, scaled, {
        name,
        label,
        classificationType,
        numClasses,
        bounds,
        above: 0,
      }),
    }
  },
})
