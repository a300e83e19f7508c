import { quote } from '../../database/columns'
import type { Field } from '../../database/Table'
import type Values from '../../layers/Values'
import ServiceFault from '../../ServiceFault'
import type { default as AnalysisTable, Column } from '../AnalysisTable'
import { dataFields } from '../fields'
import { dimensionOf } from '../places'
import { withColumnNames } from '../readLayer'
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
    const [firstNames, secondNames] = inputs.map(
      (input) => new Set(dataFields(input).map(({ sourceName }) => sourceName)),
    )
    /** Fields with the same key are merged. The case of their names only matters if a layer has "NAME" and "name". */
    const keyOf = ({ name, sourceName }: Column) =>
      firstNames.has(sourceName) && secondNames.has(sourceName) ? `=${sourceName}` : name.toUpperCase()
    /** Fields whose codes are replaced with their names, because a code can mean something else in the other layer. */
    const decodedFields = new Set<Field>()
    for (const field of dataFields(second)) {
      const match = fields.find((other) => keyOf(other) === keyOf(field))
      if (!match) fields.push(field)
      else if (match.domain && field.domain && codesOf(match) !== codesOf(field))
        decodedFields.add(
          Object.assign(match, { type: 'corvaneFieldTypeString', length: undefined, domain: undefined }),
        )
      // Fields of different types need a type that can hold both.
      else if (match.type !== field.type) {
        match.type = commonType(match, field)
        // If both have a list of codes, it is the same.
        if (match.type !== 'corvaneFieldTypeInteger' && !field.domain) match.domain = undefined
      } else match.length = Math.max(match.length ?? 0, field.length ?? 0) || undefined
    }
    const isMixed = first.geometryType !== second.geometryType
    const select = (input: AnalysisTable, values: Values) => {
      const inputFields = dataFields(input)
      const columns = fields.map((mergedField) => {
        const field = inputFields.find((other) => keyOf(other) === keyOf(mergedField))
        if (!field) return 'NULL'
        if (mergedField.type !== 'corvaneFieldTypeString') return quote(field.name)
        const column = quote(field.name)
        // Extracted files have dates in this form, and may be merged with the layer that they come from.
        const text =
          field.type === 'corvaneFieldTypeDate'
            ? `to_char(${column}, 'YYYY-MM-DD"T"HH24:MI:SS.MS"Z"')`
            : `${column}::text`
        if (!decodedFields.has(mergedField)) return text
        return `coalesce(${values.add(codesOf(field), 'jsonb')}->>${text}, ${text})`
      })
      return `(SELECT ${[isMixed ? 'ST_Multi(shape)' : 'shape', ...columns].join(', ')} FROM ${input.table} ORDER BY "OBJECTID")`
    }
    const mergedLayer = await workspace.createTable({
      name: `${first.name} and ${second.name}`,
      geometryType: isMixed ? 'corvaneGeometryMultipoint' : first.geometryType,
      fields: withColumnNames(fields),
      select: (values) => inputs.map((input) => select(input, values)).join(' UNION ALL '),
    })
    return { mergedLayer }
  },
})

/** The names of a field's codes, as a JSON text. It is the same for the same codes, whatever their order. */
function codesOf({ domain }: Field): string {
  const codedValues = domain?.type === 'codedValue' ? domain.codedValues : []
  return JSON.stringify(Object.fromEntries(codedValues.map(({ code, name }) => [code, name]).sort()))
}

function commonType(...fields: Field[]): Field['type'] {
  // Years and codes stay whole numbers.
  if (fields.every(({ type }) => /Integer/.test(type))) return 'corvaneFieldTypeInteger'
  const areNumbers = fields.every(({ type }) => /Integer|Double|Single/.test(type))
  return areNumbers ? 'corvaneFieldTypeDouble' : 'corvaneFieldTypeString'
}
