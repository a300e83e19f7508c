import { quote } from '../../database/columns'
import { integer } from '../../database/fields'
import { withoutHairlines } from '../../geometry/united'
import { findField } from '../../layers/parameters'
import { columnsIn, dataFields, readSummaries, summaryFields } from '../fields'
import { requireAreas, validArea } from '../places'
import { withColumnNames } from '../readLayer'
import tool, { layer } from '../tool'

/** Meters between neighbors that touch: rounding moves the vertices of one this far from the other's side. */
const tolerance = 0.03

export default tool({
  label: 'Dissolve Boundaries',
  description: 'Merges areas that touch or have the same values.',
  inputs: {
    inputLayer: layer('Areas'),
    dissolveFields: {
      label: 'Fields to dissolve by',
      dataType: 'GPMultiValue:GPString',
      description: 'If you select none, all areas that touch are merged.',
      optional: true,
    },
    multiPartFeatures: {
      label: 'Merge areas with the same values even if they don’t touch',
      dataType: 'GPBoolean',
      value: false,
    },
    summaryFields,
  },
  outputs: { dissolvedLayer: 'Dissolved areas' },
  async run({ inputLayer, dissolveFields = [], multiPartFeatures, summaryFields }, workspace) {
    const input = await workspace.read(inputLayer, 'inputLayer')
    requireAreas(input)
    const groupFields = [
      ...new Set(dissolveFields.map((name) => findField(dataFields(input), name, 'dissolveFields'))),
    ]
    const summaries = readSummaries(input, summaryFields)
    const keys = groupFields.map(({ name }) => quote(name)).join(', ')
    const ignoresGaps = multiPartFeatures && groupFields.length
    const group = ignoresGaps
      ? '0'
      : `ST_ClusterDBSCAN(shape, ${tolerance}, 1) OVER (${keys && `PARTITION BY ${keys}`})`
    const dissolvedLayer = await workspace.createTable({
      name: `Dissolved ${input.name}`,
      geometryType: 'corvaneGeometryPolygon',
      fields: withColumnNames([
        ...groupFields,
        integer('COUNT', `Number of ${input.name}`),
        ...summaries.map(({ field }) => field),
      ]),
      select:
        () => `SELECT ${withoutHairlines(validArea(`ST_Union(areas.shape, ${tolerance})`), 2 * tolerance)}${columnsIn('areas', groupFields)}, count(*)::int${summaries.map(({ sql }) => `, ${sql('areas')}`).join('')}
        FROM (SELECT *, ${group} AS "group" FROM ${input.table} WHERE shape IS NOT NULL) AS areas
        GROUP BY "group"${columnsIn('areas', groupFields)} ORDER BY ${[...groupFields.map(({ name }) => `areas.${quote(name)}`), 'min("OBJECTID")'].join(', ')}`,
    })
    return { dissolvedLayer }
  },
})
