import ServiceFault from '../../ServiceFault'
import type AnalysisTable from '../AnalysisTable'
import { columnsIn, dataFields } from '../fields'
import { coveredPartOf, dimensionOf, lateral, piecesOf, requireAreas, uncoveredPartOf } from '../places'
import { withColumnNames } from '../readLayer'
import tool, { layer } from '../tool'
import type { TableQuery } from '../Workspace'

const geometryTypes = ['corvaneGeometryPoint', 'corvaneGeometryPolyline', 'corvaneGeometryPolygon'] as const

export default tool({
  label: 'Overlay Layers',
  description:
    'Combines two layers, keeping what they have in common, everything in both, or only what is outside the second one.',
  inputs: {
    inputLayer: layer('Layer'),
    overlayLayer: layer('Overlay layer'),
    overlayType: {
      label: 'Overlay method',
      dataType: 'GPString',
      value: 'Intersect',
      choices: ['Intersect', 'Union', 'Erase'],
    },
  },
  outputs: { outputLayer: 'Overlaid layer' },
  async run({ inputLayer, overlayLayer, overlayType }, workspace) {
    const input = await workspace.read(inputLayer, 'inputLayer')
    const overlay = await workspace.read(overlayLayer, 'overlayLayer')
    const [inputFields, overlayFields] = [dataFields(input), dataFields(overlay)]
    const fields = withColumnNames([...inputFields, ...overlayFields])
    if (overlayType === 'Erase') {
      if (dimensionOf(overlay) < dimensionOf(input))
        throw new ServiceFault(
          400,
          `"${overlay.name}" can’t erase "${input.name}": areas can only be erased by areas, and lines by lines or areas.`,
        )
      const name = `${input.name} without ${overlay.name}`
      return {
        outputLayer: await workspace.createTable({
          ...uncoveredParts(input, await piecesOf(workspace, overlay)),
          name,
          fields: inputFields,
        }),
      }
    }
    const dimension = Math.min(dimensionOf(input), dimensionOf(overlay)) as 1 | 2 | 3
    const points = [input, overlay].find((table) => dimensionOf(table) === 1)
    const pieces = await piecesOf(workspace, overlay)
    const intersection = await workspace.createTable({
      name: `${input.name} and ${overlay.name}`,
      geometryType: points?.geometryType ?? geometryTypes[dimension - 1],
      fields,
      from: input,
      select: () => `SELECT common${columnsIn('part', inputFields)}${columnsIn('other', overlayFields)}
        FROM part, LATERAL (SELECT DISTINCT "PIECE_OF" AS id FROM ${pieces.table} AS piece WHERE ST_Intersects(part.shape, piece.shape)) AS matches
          JOIN ${overlay.table} AS other ON other."OBJECTID" = matches.id,
          ${lateral(coveredPartOf(pieces, dimension, 'piece."PIECE_OF" = other."OBJECTID"'), 'common')}
        WHERE NOT ST_IsEmpty(common) ORDER BY part."OBJECTID", other."OBJECTID"`,
    })
    if (overlayType === 'Intersect') return { outputLayer: intersection }
    for (const table of [input, overlay]) requireAreas(table)
    const inputRest = await workspace.createTable({
      ...uncoveredParts(input, pieces),
      name: input.name,
      fields: inputFields,
    })
    const overlayRest = await workspace.createTable({
      ...uncoveredParts(overlay, await piecesOf(workspace, input)),
      name: overlay.name,
      fields: overlayFields,
    })
    const nulls = (count: number) => ', NULL'.repeat(count)
    const outputLayer = await workspace.createTable({
      name: `${input.name} with ${overlay.name}`,
      geometryType: 'corvaneGeometryPolygon',
      fields,
      select:
        () => `(SELECT shape${columnsIn('common', fields)} FROM ${intersection.table} AS common ORDER BY "OBJECTID")
        UNION ALL (SELECT shape${columnsIn('input', inputFields)}${nulls(overlayFields.length)} FROM ${inputRest.table} AS input ORDER BY "OBJECTID")
        UNION ALL (SELECT shape${nulls(inputFields.length)}${columnsIn('other', overlayFields)} FROM ${overlayRest.table} AS other ORDER BY "OBJECTID")`,
    })
    return { outputLayer }
  },
})

/** The part of each record that another layer doesn't cover. */
function uncoveredParts(
  input: AnalysisTable,
  pieces: AnalysisTable,
): Pick<TableQuery, 'geometryType' | 'from' | 'select'> {
  return {
    geometryType: input.geometryType,
    from: input,
    select: () => `SELECT rest${columnsIn('part', dataFields(input))} FROM part,
      ${lateral(uncoveredPartOf(pieces, dimensionOf(input)), 'rest')} WHERE NOT ST_IsEmpty(rest) ORDER BY part."OBJECTID"`,
  }
}
