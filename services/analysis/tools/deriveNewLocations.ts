import ServiceFault from '../../ServiceFault'
import { commonBuffers } from '../buffers'
import { conditionFor, type Expression, expressionsInput, readExpressions } from '../expressions'
import { columnsIn, dataFields } from '../fields'
import { coverOf, dimensionOf, lateral, leftBy, piecesOf } from '../places'
import type Sheet from '../Sheet'
import tool, { layer, layers } from '../tool'
import type Workspace from '../Workspace'

export default tool({
  label: 'Derive New Locations',
  description:
    'Creates new locations where all conditions are met, such as the parts of areas that are near one thing and away from another.',
  inputs: {
    analysisLayer: layer('Layer to take locations from'),
    inputLayers: { ...layers('Layers used in the conditions'), value: [] },
    expressions: expressionsInput,
  },
  outputs: { resultLayer: 'New locations' },
  async run({ analysisLayer, inputLayers, expressions }, work) {
    const input = await work.read(analysisLayer, 'analysisLayer')
    dimensionOf(input)
    const others = []
    for (const text of inputLayers) others.push(await work.read(text, 'inputLayers'))
    const conditions = readExpressions(expressions, others)
    if (conditions.slice(1).some(({ operator }) => operator === 'or'))
      throw new ServiceFault(400, 'New locations must meet all conditions. Use "and" instead of "or".')
    let resultLayer = input
    for (const condition of conditions) resultLayer = await cut(work, resultLayer, condition)
    return { resultLayer: { ...resultLayer, name: `New locations in ${input.name}` } }
  },
})

/** What is left after applying a condition: some of the records, or a part of each. */
async function cut(work: Workspace, input: Sheet, condition: Expression): Promise<Sheet> {
  const { other, relation, isNegated, metres } = condition
  const { geometryType, name } = input
  const fields = dataFields(input)
  const common = { name, geometryType, fields, from: input }
  const isPlace = other && ['intersects', 'within', 'withinDistance'].includes(relation)
  if (!isPlace) {
    return work.make({
      ...common,
      select: (values) =>
        `SELECT shape${columnsIn('part', fields)} FROM part WHERE ${conditionFor(input, condition, values)} ORDER BY "OBJECTID"`,
    })
  }
  const pieces = await piecesOf(work, metres ? await commonBuffers(work, other, [metres]) : other)
  const place = (isNegated ? leftBy : coverOf)(pieces, dimensionOf(input))
  return work.make({
    ...common,
    select: () => `SELECT place${columnsIn('part', fields)} FROM part, ${lateral(place, 'place')}
      WHERE NOT ST_IsEmpty(place) ORDER BY "OBJECTID"`,
  })
}
