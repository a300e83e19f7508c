import ServiceFault from '../../ServiceFault'
import { columnsIn, dataFields } from '../fields'
import { coverOf, dimensionOf, lateral, leftBy, needAreas, piecesOf } from '../places'
import { renamed } from '../readLayer'
import type Sheet from '../Sheet'
import tool, { layer } from '../tool'
import type { Made } from '../Workspace'

const kinds = ['corvaneGeometryPoint', 'corvaneGeometryPolyline', 'corvaneGeometryPolygon'] as const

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
  async run({ inputLayer, overlayLayer, overlayType }, work) {
    const input = await work.read(inputLayer, 'inputLayer')
    const overlay = await work.read(overlayLayer, 'overlayLayer')
    const [own, its] = [dataFields(input), dataFields(overlay)]
    const fields = renamed([...own, ...its])
    if (overlayType === 'Erase') {
      if (dimensionOf(overlay) < dimensionOf(input))
        throw new ServiceFault(
          400,
          `"${overlay.name}" can’t erase "${input.name}": areas can only be erased by areas, and lines by lines or areas.`,
        )
      const name = `${input.name} without ${overlay.name}`
      return {
        outputLayer: await work.make({ ...restsOf(input, await piecesOf(work, overlay)), name, fields: own }),
      }
    }
    const dimension = Math.min(dimensionOf(input), dimensionOf(overlay)) as 1 | 2 | 3
    const points = [input, overlay].find((sheet) => dimensionOf(sheet) === 1)
    const pieces = await piecesOf(work, overlay)
    const common = await work.make({
      name: `${input.name} and ${overlay.name}`,
      geometryType: points?.geometryType ?? kinds[dimension - 1],
      fields,
      from: input,
      select: () => `SELECT common${columnsIn('part', own)}${columnsIn('other', its)}
        FROM part, LATERAL (SELECT DISTINCT "PIECE_OF" AS id FROM ${pieces.table} AS piece WHERE ST_Intersects(part.shape, piece.shape)) AS met
          JOIN ${overlay.table} AS other ON other."OBJECTID" = met.id,
          ${lateral(coverOf(pieces, dimension, 'piece."PIECE_OF" = other."OBJECTID"'), 'common')}
        WHERE NOT ST_IsEmpty(common) ORDER BY part."OBJECTID", other."OBJECTID"`,
    })
    if (overlayType === 'Intersect') return { outputLayer: common }
    for (const sheet of [input, overlay]) needAreas(sheet)
    const ownRest = await work.make({ ...restsOf(input, pieces), name: input.name, fields: own })
    const itsRest = await work.make({
      ...restsOf(overlay, await piecesOf(work, input)),
      name: overlay.name,
      fields: its,
    })
    const nothing = (count: number) => ', NULL'.repeat(count)
    const outputLayer = await work.make({
      name: `${input.name} with ${overlay.name}`,
      geometryType: 'corvaneGeometryPolygon',
      fields,
      select:
        () => `(SELECT shape${columnsIn('common', fields)} FROM ${common.table} AS common ORDER BY "OBJECTID")
        UNION ALL (SELECT shape${columnsIn('own', own)}${nothing(its.length)} FROM ${ownRest.table} AS own ORDER BY "OBJECTID")
        UNION ALL (SELECT shape${nothing(own.length)}${columnsIn('its', its)} FROM ${itsRest.table} AS its ORDER BY "OBJECTID")`,
    })
    return { outputLayer }
  },
})

/** The part of each record that another layer doesn't cover. */
function restsOf(input: Sheet, pieces: Sheet): Pick<Made, 'geometryType' | 'from' | 'select'> {
  return {
    geometryType: input.geometryType,
    from: input,
    select: () => `SELECT rest${columnsIn('part', dataFields(input))} FROM part,
      ${lateral(leftBy(pieces, dimensionOf(input)), 'rest')} WHERE NOT ST_IsEmpty(rest) ORDER BY part."OBJECTID"`,
  }
}
