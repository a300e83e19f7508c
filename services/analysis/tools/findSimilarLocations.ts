import { quote } from '../../database/columns'
import { decimal, integer } from '../../database/fields'
import compileWhere from '../../layers/where/compileWhere'
import ServiceFault from '../../ServiceFault'
import { columnsIn, dataFields, findNumericField } from '../fields'
import { withColumnNames } from '../readLayer'
import tool, { layer } from '../tool'

const resultFields = [integer('SIMRANK', 'Rank'), decimal('SIMINDEX', 'Sum of squared differences')]

export default tool({
  label: 'Find Similar Locations',
  description:
    'Ranks locations by how similar their values are to those of a reference location. Values are standardized first, so that all fields count equally.',
  inputs: {
    inputLayer: layer('Layer with reference locations'),
    inputQuery: {
      label: 'Query for the reference locations',
      dataType: 'GPString',
      description: 'A where clause. If several locations match, their mean is used.',
      optional: true,
    },
    searchLayer: layer('Layer to search'),
    analysisFields: { label: 'Fields to compare', dataType: 'GPMultiValue:GPString' },
    numberOfResults: {
      label: 'Number to find',
      dataType: 'GPLong',
      description: '0 ranks all locations.',
      value: 0,
    },
    returnMost: {
      label: 'Find the most similar rather than the least similar',
      dataType: 'GPBoolean',
      value: true,
    },
  },
  outputs: { similarResultLayer: 'Similar locations' },
  async run(
    { inputLayer, inputQuery = '', searchLayer, analysisFields, numberOfResults, returnMost },
    workspace,
  ) {
    const input = await workspace.read(inputLayer, 'inputLayer')
    const candidates = await workspace.read(searchLayer, 'searchLayer')
    const fieldPairs = analysisFields.map((name) => [
      quote(findNumericField(input, name, 'analysisFields').name),
      quote(findNumericField(candidates, name, 'analysisFields').name),
    ])
    if (!fieldPairs.length) throw new ServiceFault(400, 'Select at least one field to compare.')
    const columns = (write: (reference: string, candidate: string, index: number) => string) =>
      fieldPairs.map(([reference, candidate], index) => write(reference, candidate, index)).join(', ')
    const copied = dataFields(candidates)
    const similarResultLayer = await workspace.createTable({
      name: `Similar ${candidates.name}`,
      geometryType: candidates.geometryType,
      fields: withColumnNames([...copied, ...resultFields]),
      select: (values) => {
        const condition = compileWhere(inputQuery, dataFields(input), values)
        const terms = fieldPairs.map(
          (_, index) => `((candidate.v${index} - reference.v${index}) / nullif(spread.v${index}, 0)) ^ 2`,
        )
        const difference = terms.map((term) => `coalesce(${term}, 0)`).join(' + ')
        return `WITH reference AS (SELECT ${columns((reference, _, index) => `avg(${reference}::float8) AS v${index}`)}, count(*) AS count FROM ${input.table} WHERE ${condition}),
          candidate AS (SELECT "OBJECTID" AS id, ${columns((_, candidate, index) => `${candidate}::float8 AS v${index}`)} FROM ${candidates.table}),
          spread AS (SELECT ${columns((_reference, _candidate, index) => `stddev_pop(v${index}) AS v${index}`)}
            FROM (SELECT ${columns((_reference, _candidate, index) => `v${index}`)} FROM candidate UNION ALL SELECT ${columns((_reference, _candidate, index) => `v${index}`)} FROM reference) AS all_values),
          ranked AS (SELECT candidate.id, ${difference} AS difference FROM candidate, reference, spread
            WHERE reference.count > 0 AND ${columns((_reference, _candidate, index) => `candidate.v${index}`).replaceAll(', ', ' + ')} IS NOT NULL)
        SELECT ${(candidates.geometryType ? 'record.shape' : '') + columnsIn('record', copied)}, (row_number() OVER (ORDER BY difference, id))::int, difference
        FROM ranked JOIN ${candidates.table} AS record ON record."OBJECTID" = ranked.id
        ORDER BY difference ${returnMost ? '' : 'DESC'}, id LIMIT ${numberOfResults > 0 ? Math.trunc(numberOfResults) : 'ALL'}`
      },
    })
    return { similarResultLayer }
  },
})
