import { conditionFor, expressionsInput, readExpressions } from '../expressions'
import { columnsIn, dataFields } from '../fields'
import { addGroundShapes } from '../places'
import tool, { layer, layers } from '../tool'

export default tool({
  label: 'Find Existing Locations',
  description: 'Finds features that meet your conditions, based on their values and on what is near them.',
  inputs: {
    analysisLayer: layer('Layer to search'),
    inputLayers: { ...layers('Layers used in the conditions'), value: [] },
    expressions: expressionsInput,
  },
  outputs: { resultLayer: 'Locations found' },
  async run({ analysisLayer, inputLayers, expressions }, workspace) {
    const input = await workspace.read(analysisLayer, 'analysisLayer')
    const others = []
    for (const text of inputLayers) others.push(await workspace.read(text, 'inputLayers'))
    const conditions = readExpressions(expressions, others)
    for (const { other, meters } of conditions)
      if (other && meters) await addGroundShapes(workspace, input, other, meters)
    const { geometryType, renderer } = input
    const fields = dataFields(input)
    const columns = (geometryType ? 'part.shape' : '') + columnsIn('part', fields)
    const resultLayer = await workspace.createTable({
      name: `Matching ${input.name}`,
      geometryType,
      renderer,
      fields,
      from: input,
      select: (values) => {
        // Conditions are combined in order, each with all those before it.
        const condition = conditions.reduce((previous, expression) => {
          const clause = conditionFor(input, expression, values)
          return previous ? `(${previous} ${expression.operator.toUpperCase()} ${clause})` : clause
        }, '')
        return `SELECT ${columns.replace(/^, /, '')} FROM part WHERE ${condition} ORDER BY "OBJECTID"`
      },
    })
    return { resultLayer }
  },
})
