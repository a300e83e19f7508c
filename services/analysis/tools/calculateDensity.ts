import { quote } from '../../database/columns'
import ServiceFault from '../../ServiceFault'
import { findNumericField } from '../fields'
import { defaultRadius, type WeightedPoint } from '../kernelDensity'
import {
  areaUnits,
  dimensionOf,
  lengthUnits,
  metersIn,
  readDistances,
  squareMetersIn,
  toGeography,
} from '../places'
import { formatUnit } from '../summarize'
import { classInputs, createClassAreas, type Extent, extentOf, gridOver, nearestCopyOf } from '../surface'
import tool, { layer } from '../tool'

/** Lines are divided into pieces no longer than the extent's diagonal divided by this. */
const piecesPerDiagonal = 2000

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
  async run(values, workspace) {
    const input = await workspace.read(values.inputLayer, 'inputLayer')
    const dimension = dimensionOf(input)
    if (dimension === 3) throw new ServiceFault(400, `"${input.name}" has neither points nor lines.`)
    const bounds = values.boundingPolygonLayer
      ? await workspace.read(values.boundingPolygonLayer, 'boundingPolygonLayer')
      : undefined
    const weight = values.field
      ? `coalesce(${quote(findNumericField(input, values.field, 'field').name)}::float8, 0)`
      : '1'
    const extent = await extentOf(workspace, input)
    const maxLength = Math.max(
      1,
      Math.hypot(extent.xmax - extent.xmin, extent.ymax - extent.ymin) / piecesPerDiagonal,
    )
    const pointQuery =
      dimension === 1
        ? `SELECT (ST_Dump(shape)).geom AS point, ${weight} AS weight FROM part`
        : `SELECT ST_Centroid(piece) AS point, weight * ST_Length(${toGeography('piece')}) / 1000 AS weight
          FROM (SELECT (ST_DumpSegments(ST_Segmentize(shape, ${maxLength}))).geom AS piece, ${weight} AS weight FROM part) AS pieces`
    const samples = await workspace.select<WeightedPoint & Record<string, unknown>>(
      input,
      `SELECT ST_X(point) AS x, ST_Y(point) AS y, weight::float8 AS weight, cosh(ST_Y(point) / 6378137) AS stretch FROM (${pointQuery}) AS points WHERE point IS NOT NULL`,
    )
    const pointsAround = ({ xmin, xmax }: Extent) =>
      samples.map((point) => ({ ...point, x: nearestCopyOf((xmin + xmax) / 2, point.x) }))
    const points = pointsAround(extent)
    if (!points.length) throw new ServiceFault(400, `"${input.name}" has nothing to count.`)
    const [x, y] = (['x', 'y'] as const).map(
      (axis) => points.reduce((sum, point) => sum + point[axis], 0) / points.length,
    )
    const calculateDefault = () =>
      defaultRadius(points.map((point) => Math.hypot(point.x - x, point.y - y) / point.stretch))
    const radius = values.radius
      ? readDistances([values.radius], values.radiusUnits)[0]
      : Math.max(1, calculateDefault())
    workspace.run.info(`The search distance is ${(radius / 1000).toLocaleString('en')} km.`)
    const stretch = Math.max(...[extent.ymin, extent.ymax].map((edge) => Math.cosh(edge / 6378137)))
    const cellSize =
      values.cellSize && values.cellSize * metersIn(values.radiusUnits) * Math.cosh(y / 6378137)
    const gridExtent = bounds ? await extentOf(workspace, bounds) : extent
    const grid = gridOver(gridExtent, bounds ? 0 : radius * stretch, cellSize || undefined)
    const density = await workspace.runInThread('densityOf', grid, pointsAround(gridExtent), radius)
    const unitArea = squareMetersIn(values.areaUnits)
    const scaled = density.map((value) => value * unitArea)
    const quantity = dimension === 2 ? 'Kilometers' : values.field || 'Points'
    const label = `${quantity} per ${formatUnit(values.areaUnits).replace(/s$/, '')}`
    const name = `Density of ${input.name}`
    const { classificationType, numClasses } = values
    return {
      resultLayer: await createClassAreas(workspace, grid, scaled, {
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
