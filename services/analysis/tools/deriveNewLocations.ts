import ServiceFault from '../../ServiceFault'
import type AnalysisTable from '../AnalysisTable'
import { createMergedBuffers } from '../buffers'
import { conditionFor, type Expression, expressionsInput, readExpressions } from '../expressions'
import { columnsIn, dataFields } from '../fields'
import { coveredPartOf, dimensionOf, lateral, piecesOf, uncoveredPartOf } from '../places'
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
  async run({ analysisLayer, inputLayers, expressions }, workspace) {
    const input = await workspace.read(analysisLayer, 'analysisLayer')
    dimensionOf(input)
    const others = []
    for (const text of inputLayers) others.push(await workspace.read(text, 'inputLayers'))
    const conditions = readExpressions(expressions, others)
    if (conditions.slice(1).some(({ operator }) => operator === 'or'))
      throw new ServiceFault(400, 'New locations must meet all conditions. Use "and" instead of "or".')
    let resultLayer = input
    for (const condition of conditions) resultLayer = await applyCondition(workspace, resultLayer, condition)
    return { resultLayer: { ...resultLayer, name: `New locations in ${input.name}` } }
  },
})

/** What is left after applying a condition: some of the records, or a part of each. */
async function applyCondition(
  workspace: Workspace,
  input: AnalysisTable,
  condition: Expression,
): Promise<AnalysisTable> {
  const { other, relation, isNegated, meters } = condition
  const { geometryType, name } = input
  const fields = dataFields(input)
  const properties = { name, geometryType, fields, from: input }
  const clipsShapes = other && ['intersects', 'within', 'withinDistance'].includes(relation)
  if (!clipsShapes) {
    return workspace.createTable({
      ...properties,
      select: (values) =>
        `SELECT shape${columnsIn('part', fields)} FROM part WHERE ${conditionFor(input, condition, values)} ORDER BY "OBJECTID"`,
    })
  }
  const pieces = await piecesOf(
    workspace,
    meters ? await createMergedBuffers(workspace, other, [meters]) : other,
  )
  const clipped = (isNegated ? uncoveredPartOf : coveredPartOf)(pieces, dimensionOf(input))
  return workspace.createTable({
    ...properties,
    select: () => `SELECT clipped${columnsIn('part', fields)} FROM part, ${lateral(clipped, 'clipped')}
      WHERE NOT ST_IsEmpty(clipped) ORDER BY "OBJECTID"`,
  })
}
