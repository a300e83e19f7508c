import { quote } from '../../database/columns'
import { decimal, integer } from '../../database/fields'
import compileWhere from '../../layers/where/compileWhere'
import ServiceFault from '../../ServiceFault'
import { columnsIn, dataFields, numberField } from '../fields'
import { renamed } from '../readLayer'
import tool, { layer } from '../tool'

const results = [integer('SIMRANK', 'Rank'), decimal('SIMINDEX', 'Sum of squared differences')]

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
  async run({ inputLayer, inputQuery = '', searchLayer, analysisFields, numberOfResults, returnMost }, work) {
    const input = await work.read(inputLayer, 'inputLayer')
    const search = await work.read(searchLayer, 'searchLayer')
    const compared = analysisFields.map((name) => [
      quote(numberField(input, name, 'analysisFields').name),
      quote(numberField(search, name, 'analysisFields').name),
    ])
    if (!compared.length) throw new ServiceFault(400, 'Select at least one field to compare.')
    const columns = (write: (own: string, its: string, index: number) => string) =>
      compared.map(([own, its], index) => write(own, its, index)).join(', ')
    const copied = dataFields(search)
    const similarResultLayer = await work.make({
      name: `Similar ${search.name}`,
      geometryType: search.geometryType,
      fields: renamed([...copied, ...results]),
      select: (values) => {
        const chosen = compileWhere(inputQuery, dataFields(input), values)
        const terms = compared.map(
          (_, index) => `((own.v${index} - chosen.v${index}) / nullif(spread.v${index}, 0)) ^ 2`,
        )
        const index = terms.map((term) => `coalesce(${term}, 0)`).join(' + ')
        return `WITH chosen AS (SELECT ${columns((own, _, index) => `avg(${own}::float8) AS v${index}`)}, count(*) AS count FROM ${input.table} WHERE ${chosen}),
          own AS (SELECT "OBJECTID" AS id, ${columns((_, its, index) => `${its}::float8 AS v${index}`)} FROM ${search.table}),
          spread AS (SELECT ${columns((_own, _its, index) => `stddev_pop(v${index}) AS v${index}`)}
            FROM (SELECT ${columns((_own, _its, index) => `v${index}`)} FROM own UNION ALL SELECT ${columns((_own, _its, index) => `v${index}`)} FROM chosen) AS all_values),
          ranked AS (SELECT own.id, ${index} AS difference FROM own, chosen, spread
            WHERE chosen.count > 0 AND ${columns((_own, _its, index) => `own.v${index}`).replaceAll(', ', ' + ')} IS NOT NULL)
        SELECT ${(search.geometryType ? 'search.shape' : '') + columnsIn('search', copied)}, (row_number() OVER (ORDER BY difference, id))::int, difference
        FROM ranked JOIN ${search.table} AS search ON search."OBJECTID" = ranked.id
        ORDER BY difference ${returnMost ? '' : 'DESC'}, id LIMIT ${numberOfResults > 0 ? Math.trunc(numberOfResults) : 'ALL'}`
      },
    })
    return { similarResultLayer }
  },
})
