import { quote } from '../../database/columns'
import { integer } from '../../database/fields'
import { findField } from '../../layers/parameters'
import ServiceFault from '../../ServiceFault'
import { columnsIn, dataFields, readSummaries, summaryFields } from '../fields'
import { addGroundShapes, dimensionOf, lengthUnits } from '../places'
import { withColumnNames } from '../readLayer'
import createRelationCondition, { distanceFor, relations } from '../relations'
import tool, { layer } from '../tool'

export default tool({
  label: 'Join Features',
  description: 'Adds information from another layer to each record, based on location or on a common value.',
  inputs: {
    targetLayer: layer('Layer to join to'),
    joinLayer: layer('Layer or table to join'),
    spatialRelationship: {
      label: 'Spatial relationship',
      dataType: 'GPString',
      choices: relations,
      optional: true,
    },
    spatialRelationshipDistance: { label: 'Distance', dataType: 'GPDouble', optional: true },
    spatialRelationshipDistanceUnits: {
      label: 'Units',
      dataType: 'GPString',
      value: 'Meters',
      choices: lengthUnits,
    },
    targetField: { label: 'Field with the common value', dataType: 'GPString', optional: true },
    joinField: { label: 'Matching field in the other layer', dataType: 'GPString', optional: true },
    joinOperation: {
      label: 'If several records match',
      dataType: 'GPString',
      description: 'Count and summarize them, or create a record for each.',
      value: 'JoinOneToOne',
      choices: ['JoinOneToOne', 'JoinOneToMany'],
    },
    summaryFields,
  },
  outputs: { outputLayer: 'Joined layer' },
  async run(values, workspace) {
    const { spatialRelationship: relation, targetField, joinField, joinOperation } = values
    const target = await workspace.read(values.targetLayer, 'targetLayer')
    const other = await workspace.read(values.joinLayer, 'joinLayer')
    const conditions: string[] = []
    if (relation) {
      for (const table of [target, other]) dimensionOf(table)
      const { spatialRelationshipDistance: distance, spatialRelationshipDistanceUnits: unit } = values
      const meters = distanceFor(relation as never, distance, unit)
      if (meters) await addGroundShapes(workspace, target, other, meters)
      conditions.push(createRelationCondition(relation as never, meters))
    }
    if (targetField && joinField) {
      const leftField = findField(dataFields(target), targetField, 'targetField')
      const rightField = findField(dataFields(other), joinField, 'joinField')
      const cast = leftField.type === rightField.type ? '' : '::text'
      conditions.push(`part.${quote(leftField.name)}${cast} = other.${quote(rightField.name)}${cast}`)
      // The text of a date depends on the database's settings, so it can't have an index.
      if (!cast || rightField.type !== 'corvaneFieldTypeDate')
        await workspace.database.query(`CREATE INDEX ON ${other.table} ((${quote(rightField.name)}${cast}))`)
    }
    if (!conditions.length)
      throw new ServiceFault(400, 'Select a spatial relationship or the fields to match.')
    const condition = conditions.join(' AND ')
    const [targetFields, joinFields] = [dataFields(target), dataFields(other)]
    const shape = target.geometryType ? 'part.shape' : ''
    const columns = (list: string) => (shape + list).replace(/^, /, '')
    const properties = {
      name: `${target.name} with ${other.name}`,
      geometryType: target.geometryType,
      from: target,
    }
    if (joinOperation === 'JoinOneToMany') {
      const outputLayer = await workspace.createTable({
        ...properties,
        fields: withColumnNames([...targetFields, ...joinFields]),
        select: () => `SELECT ${columns(columnsIn('part', targetFields) + columnsIn('other', joinFields))}
          FROM part JOIN ${other.table} AS other ON ${condition} ORDER BY part."OBJECTID", other."OBJECTID"`,
      })
      return { outputLayer }
    }
    const summaries = readSummaries(other, values.summaryFields)
    const outputLayer = await workspace.createTable({
      ...properties,
      fields: withColumnNames([
        ...targetFields,
        integer('JOIN_COUNT', `Number of ${other.name}`),
        ...summaries.map(({ field }) => field),
      ]),
      select: () => `SELECT ${columns(columnsIn('part', targetFields))}, summary.* FROM part, LATERAL (
        SELECT count(*)::int AS count${summaries.map(({ sql }) => `, ${sql('other')}`).join('')} FROM ${other.table} AS other WHERE ${condition}) AS summary
        WHERE summary.count > 0 ORDER BY part."OBJECTID"`,
    })
    return { outputLayer }
  },
})
