import { quote } from '../../database/columns'
import type { Field } from '../../database/Table'
import ServiceFault from '../../ServiceFault'
import type AnalysisTable from '../AnalysisTable'
import { dataFields } from '../fields'
import { dimensionOf } from '../places'
import tool, { layer } from '../tool'

export default tool({
  label: 'Merge Layers',
  description: 'Combines two layers of the same type into one. Fields with the same name are merged.',
  inputs: { inputLayer: layer('Layer'), mergeLayer: layer('Layer to merge') },
  outputs: { mergedLayer: 'Merged layer' },
  async run({ inputLayer, mergeLayer }, workspace) {
    const inputs = [
      await workspace.read(inputLayer, 'inputLayer'),
      await workspace.read(mergeLayer, 'mergeLayer'),
    ]
    const [first, second] = inputs
    if (dimensionOf(first) !== dimensionOf(second))
      throw new ServiceFault(400, `"${first.name}" and "${second.name}" aren’t the same type of layer.`)
    const fields = dataFields(first).map((field) => ({ ...field }))
    for (const field of dataFields(second)) {
      const match = fields.find(({ name }) => isSame(name, field.name))
      if (!match) fields.push(field)
      // Fields of different types need a type that can hold both.
      else if (match.type !== field.type)
        Object.assign(match, { type: commonType(match, field), domain: undefined })
      else match.length = Math.max(match.length ?? 0, field.length ?? 0) || undefined
    }
    const isMixed = first.geometryType !== second.geometryType
    const select = (input: AnalysisTable) => {
      const inputFields = dataFields(input)
      const columns = fields.map(({ name, type }) => {
        const field = inputFields.find((field) => isSame(field.name, name))
        if (!field) return 'NULL'
        return type === 'corvaneFieldTypeString' ? `${quote(field.name)}::text` : quote(field.name)
      })
      return `(SELECT ${[isMixed ? 'ST_Multi(shape)' : 'shape', ...columns].join(', ')} FROM ${input.table} ORDER BY "OBJECTID")`
    }
    const mergedLayer = await workspace.createTable({
      name: `${first.name} and ${second.name}`,
      geometryType: isMixed ? 'corvaneGeometryMultipoint' : first.geometryType,
      fields,
      select: () => inputs.map(select).join(' UNION ALL '),
    })
    return { mergedLayer }
  },
})

function isSame(one: string, other: string): boolean {
  return one.toUpperCase() === other.toUpperCase()
}

function commonType(...fields: Field[]): Field['type'] {
  const areNumbers = fields.every(({ type }) => /Integer|Double|Single/.test(type))
  return areNumbers ? 'corvaneFieldTypeDouble' : 'corvaneFieldTypeString'
}
