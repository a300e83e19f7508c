import keyIn from '../../../rules/fields/keyIn'
import AnalysisThread from '../../analysis/AnalysisThread'
import { marker, simple } from '../../catalog/symbols'
import { writeRaster } from '../../formats/GeoRaster'
import type { Renderer } from '../../maps/drawing/types'
import ServiceFault from '../../ServiceFault'
import metersOf from '../metersOf'
import {
  asGeoJson,
  featuresFrom,
  fieldsOf,
  locatedFeatures,
  outputReference,
  shapeParameters,
  shapes,
} from '../shapes'
import task from '../Task'

const maxCells = 4_000_000
const maxWork = 2_000_000_000
const fields = fieldsOf({}, { PER_KM2: 'Per km²' })

export default task({
  label: 'Map Point Density',
  description:
    'Creates a raster with the number of points per square kilometer to show where points such as collisions, requests or trees are concentrated.',
  inputs: {
    Points: {
      label: 'Points',
      dataType: 'GPFeatureRecordSetLayer',
      geometryType: 'corvaneGeometryPoint',
    },
    Weight: {
      label: 'Field to weight by',
      dataType: 'GPString',
      description: 'If you leave this empty, all points count equally.',
      optional: true,
    },
    Radius: {
      label: 'Search radius',
      dataType: 'GPLinearUnit',
      value: { distance: 250, units: 'corvaneMeters' },
    },
    Cell_Size: {
      label: 'Cell size (m)',
      dataType: 'GPDouble',
      value: 20,
    },
  },
  outputs: {
    Densest: {
      label: 'Location with the highest density',
      dataType: 'GPFeatureRecordSetLayer',
      geometryType: 'corvaneGeometryPoint',
      fields,
      renderer: simple(marker([60, 110, 190, 255], 10)) as Renderer,
    },
    Density: { label: 'Density', dataType: 'GPRasterDataLayer' },
    Highest: { label: 'Highest density (per km²)', dataType: 'GPDouble' },
  },
  async run({ Points, Weight, Radius, Cell_Size }, run) {
    const { database } = run.context
    const reference = await outputReference(run)
    const meters = metersOf(Radius, { min: 1, max: 500_000 })
    if (!(Cell_Size > 0 && Cell_Size <= meters))
      throw new ServiceFault(400, 'The cell size must be smaller than the search radius.')
    const located = locatedFeatures(Points)
    const points = await database.compute<{ index: number; x: number; y: number; latitude: number }>(
      `SELECT index, ST_X(point) AS x, ST_Y(point) AS y, ST_Y(ST_Transform(point, 4326)) AS latitude
      FROM (SELECT index, ST_Centroid(shape) AS point FROM ${shapes} AS points) AS points`,
      await shapeParameters(database, Points, 'Points'),
    )
    const weights = points.map(({ index }) => weightOf(located[index].attributes, Weight))
    run.info(`Counting ${points.length.toLocaleString('en')} points.`)
    // Web Mercator stretches distances, but nearly evenly within a region.
    const meanLatitude = points.reduce((sum, { latitude }) => sum + latitude, 0) / points.length
    const stretch = 1 / Math.cos((meanLatitude * Math.PI) / 180)
    const [radius, cellSize] = [meters * stretch, Cell_Size * stretch]
    let [west, south, east, north] = [Infinity, Infinity, -Infinity, -Infinity]
    for (const { x, y } of points) {
      west = Math.min(west, x - radius)
      south = Math.min(south, y - radius)
      east = Math.max(east, x + radius)
      north = Math.max(north, y + radius)
    }
    const [width, height] = [Math.ceil((east - west) / cellSize), Math.ceil((north - south) / cellSize)]
    const cellCount = width * height
    const work = (radius / cellSize) ** 2 * 4 * points.length
    if (!(cellCount >= 1 && cellCount <= maxCells && work <= maxWork))
      throw new ServiceFault(400, 'The raster would have too many cells. Enter a larger cell size.')

    const grid = { west, south: north - height * cellSize, cellSize, width, height }
    // A square kilometer has a million square meters.
    const weighted = points.map(({ x, y }, index) => ({ x, y, weight: weights[index] * 1e6, stretch }))
    const density = await AnalysisThread.of(database).run(run.signal, 'densityOf', grid, weighted, meters)
    // Rasters start in the north.
    const values = new Float32Array(cellCount)
    for (let row = 0; row < height; row++)
      values.set(density.subarray(row * width, (row + 1) * width), (height - 1 - row) * width)
    const maxIndex = values.reduce(
      (maxIndex, value, index) => (value > values[maxIndex] ? index : maxIndex),
      0,
    )
    const data = writeRaster({
      values,
      width,
      height,
      corner: [west, north],
      cellSize: [cellSize, cellSize],
      wkid: 3857,
    })
    const [densest] = await database.query(
      `SELECT $4::float8 AS "PER_KM2", ${asGeoJson('ST_SetSRID(ST_MakePoint($1::float8, $2::float8), 3857)', 3)} AS shape`,
      [
        west + ((maxIndex % width) + 0.5) * cellSize,
        north - (Math.floor(maxIndex / width) + 0.5) * cellSize,
        reference.srid,
        round(values[maxIndex]),
      ],
    )
    return {
      Density: {
        url: await run.storeFile({ name: 'Density.tif', type: 'image/tiff', data }),
        format: 'GeoTIFF',
      },
      Densest: featuresFrom([densest], 'corvaneGeometryPoint', reference, fields),
      Highest: round(values[maxIndex]),
    }
  },
})

function weightOf(attributes: Record<string, unknown> = {}, field?: string): number {
  if (!field) return 1
  const key = keyIn(attributes, field)
  if (key === undefined) throw new ServiceFault(400, `The points have no field "${field}".`)
  return Math.max(0, Number(attributes[key]) || 0)
}

function round(value: number): number {
  return Number(value.toPrecision(4))
}
