import { quote } from '../../database/columns'
import { decimal } from '../../database/fields'
import ServiceFault from '../../ServiceFault'
import type AnalysisTable from '../AnalysisTable'
import { columnsIn, dataFields, findNumericField } from '../fields'
import { requirePoints } from '../places'
import { withColumnNames } from '../readLayer'
import { classInputs, createClassAreas, extentOf, gridOver } from '../surface'
import tool, { layer } from '../tool'
import type Workspace from '../Workspace'

const minPoints = 3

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
  async run({ inputLayer, field, boundingPolygonLayer, predictAtPointLayer, ...classes }, workspace) {
    const input = await workspace.read(inputLayer, 'inputLayer')
    requirePoints(input)
    const { name, alias } = findNumericField(input, field, 'field')
    const measured = await positionsOf(workspace, input, `${quote(name)}::float8`)
    const valid = measured.filter(({ value }) => value !== null)
    if (valid.length < minPoints)
      throw new ServiceFault(400, `At least ${minPoints} points with a value are needed.`)
    const samples = {
      positions: valid.map(({ x, y }) => [x, y] as const),
      values: valid.map(({ value }) => value!),
    }
    const bounds = boundingPolygonLayer
      ? await workspace.read(boundingPolygonLayer, 'boundingPolygonLayer')
      : undefined
    const grid = gridOver(await extentOf(workspace, bounds ?? input), 0)
    const surface = await workspace.runInThread('surfaceOf', samples, grid)
    const resultLayer = await createClassAreas(workspace, grid, surface, {
      name: `${alias} between ${input.name}`,
      label: alias,
      bounds,
      ...classes,
    })
    if (!predictAtPointLayer) return { resultLayer }
    const targets = await workspace.read(predictAtPointLayer, 'predictAtPointLayer')
    requirePoints(targets)
    const targetPoints = await positionsOf(workspace, targets, '0')
    const estimates = await workspace.runInThread(
      'valuesAt',
      samples,
      targetPoints.map(({ x, y }) => [x, y] as const),
    )
    const rows = targetPoints.map(({ id }, index) => [id, estimates[index]])
    const copied = dataFields(targets)
    const predictedPointLayer = await workspace.createTable({
      name: `${alias} at ${targets.name}`,
      geometryType: targets.geometryType,
      fields: withColumnNames([...copied, decimal('PREDICTED', alias)]),
      select: (values) => `SELECT target.shape${columnsIn('target', copied)}, (record->>1)::float8
        FROM jsonb_array_elements(${values.add(JSON.stringify(rows), 'text')}::jsonb) AS list(record)
        JOIN ${targets.table} AS target ON target."OBJECTID" = (record->>0)::int ORDER BY target."OBJECTID"`,
    })
    return { resultLayer, predictedPointLayer }
  },
})

function positionsOf(workspace: Workspace, input: AnalysisTable, value: string) {
  return workspace.select<{ id: number; x: number; y: number; value: number | null }>(
    input,
    `SELECT "OBJECTID" AS id, ST_X(center) AS x, ST_Y(center) AS y, value
    FROM (SELECT *, ${value} AS value, ST_Transform(ST_Centroid(shape), 4326) AS center FROM part WHERE shape IS NOT NULL) AS centers ORDER BY 1`,
  )
}
