import { quote } from '../../database/columns'
import { decimal } from '../../database/fields'
import ServiceFault from '../../ServiceFault'
import { columnsIn, dataFields, numberField } from '../fields'
import { needPoints } from '../places'
import { renamed } from '../readLayer'
import type Sheet from '../Sheet'
import { areasOf, classInputs, extentOf, gridOver } from '../surface'
import tool, { layer } from '../tool'
import type Workspace from '../Workspace'

const fewest = 3

export default tool({
  label: 'Interpolate Points',
  description:
    'Estimates values between the points where they were measured, as the mean of the nearest points weighted by the inverse of the squared distance.',
  inputs: {
    inputLayer: layer('Points with measurements'),
    field: { label: 'Field with the values', dataType: 'GPString' },
    boundingPolygonLayer: { ...layer('Limit to these areas'), optional: true },
    predictAtPointLayer: { ...layer('Points at which to estimate values'), optional: true },
    ...classInputs,
  },
  outputs: { resultLayer: 'Estimated values', predictedPointLayer: 'Estimated values at points' },
  async run({ inputLayer, field, boundingPolygonLayer, predictAtPointLayer, ...classes }, work) {
    const input = await work.read(inputLayer, 'inputLayer')
    needPoints(input)
    const { name, alias } = numberField(input, field, 'field')
    const measured = await positionsOf(work, input, `${quote(name)}::float8`)
    const known = measured.filter(({ value }) => value !== null)
    if (known.length < fewest)
      throw new ServiceFault(400, `At least ${fewest} points with a value are needed.`)
    const given = {
      places: known.map(({ x, y }) => [x, y] as const),
      values: known.map(({ value }) => value!),
    }
    const bounds = boundingPolygonLayer
      ? await work.read(boundingPolygonLayer, 'boundingPolygonLayer')
      : undefined
    const grid = gridOver(await extentOf(work, bounds ?? input), 0)
    const surface = await work.compare('surfaceOf', given, grid)
    const resultLayer = await areasOf(work, grid, surface, {
      name: `${alias} between ${input.name}`,
      label: alias,
      bounds,
      ...classes,
    })
    if (!predictAtPointLayer) return { resultLayer }
    const wanted = await work.read(predictAtPointLayer, 'predictAtPointLayer')
    needPoints(wanted)
    const places = await positionsOf(work, wanted, '0')
    const found = await work.compare(
      'valuesAt',
      given,
      places.map(({ x, y }) => [x, y] as const),
    )
    const predicted = places.map(({ id }, index) => [id, found[index]])
    const copied = dataFields(wanted)
    const predictedPointLayer = await work.make({
      name: `${alias} at ${wanted.name}`,
      geometryType: wanted.geometryType,
      fields: renamed([...copied, decimal('PREDICTED', alias)]),
      select: (values) => `SELECT place.shape${columnsIn('place', copied)}, (one->>1)::float8
        FROM jsonb_array_elements(${values.add(JSON.stringify(predicted), 'text')}::jsonb) AS list(one)
        JOIN ${wanted.table} AS place ON place."OBJECTID" = (one->>0)::int ORDER BY place."OBJECTID"`,
    })
    return { resultLayer, predictedPointLayer }
  },
})

function positionsOf(work: Workspace, sheet: Sheet, value: string) {
  return work.select<{ id: number; x: number; y: number; value: number | null }>(
    sheet,
    `SELECT "OBJECTID" AS id, ST_X(place) AS x, ST_Y(place) AS y, value
    FROM (SELECT *, ${value} AS value, ST_Transform(ST_Centroid(shape), 4326) AS place FROM part WHERE shape IS NOT NULL) AS places ORDER BY 1`,
  )
}
