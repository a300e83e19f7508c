import { quote } from '../../database/columns'
import type { Field } from '../../database/Table'
import ServiceFault from '../../ServiceFault'
import { dataFields } from '../fields'
import { dimensionOf } from '../places'
import type Sheet from '../Sheet'
import tool, { layer } from '../tool'

export default tool({
  label: 'Merge Layers',
  description: 'Combines two layers of the same type into one. Fields with the same name are merged.',
  inputs: { inputLayer: layer('Layer'), mergeLayer: layer('Layer to merge') },
  outputs: { mergedLayer: 'Merged layer' },
  async run({ inputLayer, mergeLayer }, work) {
    const sheets = [await work.read(inputLayer, 'inputLayer'), await work.read(mergeLayer, 'mergeLayer')]
    const [one, other] = sheets
    if (dimensionOf(one) !== dimensionOf(other))
      throw new ServiceFault(400, `"${one.name}" and "${other.name}" aren’t the same type of layer.`)
    const fields = dataFields(one).map((field) => ({ ...field }))
    for (const field of dataFields(other)) {
      const same = fields.find(({ name }) => isSame(name, field.name))
      if (!same) fields.push(field)
      // Fields of different types need a type that can hold both.
      else if (same.type !== field.type)
        Object.assign(same, { type: commonType(same, field), domain: undefined })
      else same.length = Math.max(same.length ?? 0, field.length ?? 0) || undefined
    }
    const isMixed = one.geometryType !== other.geometryType
    const select = (sheet: Sheet) => {
      const own = dataFields(sheet)
      const columns = fields.map(({ name, type }) => {
        const field = own.find((field) => isSame(field.name, name))
        if (!field) return 'NULL'
        return type === 'corvaneFieldTypeString' ? `${quote(field.name)}::text` : quote(field.name)
      })
      return `(SELECT ${[isMixed ? 'ST_Multi(shape)' : 'shape', ...columns].join(', ')} FROM ${sheet.table} ORDER BY "OBJECTID")`
    }
    const mergedLayer = await work.make({
      name: `${one.name} and ${other.name}`,
      geometryType: isMixed ? 'corvaneGeometryMultipoint' : one.geometryType,
      fields,
      select: () => sheets.map(select).join(' UNION ALL '),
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
