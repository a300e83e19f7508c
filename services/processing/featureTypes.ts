import { quote } from '../database/columns'
import type Table from '../database/Table'
import buildings from '../database/tables/buildings'
import collisions from '../database/tables/collisions'
import greenery from '../database/tables/greenery'
import lamps from '../database/tables/lamps'
import monuments from '../database/tables/monuments'
import parcels from '../database/tables/parcels'
import stops from '../database/tables/stops'
import streets from '../database/tables/streets'
import trees from '../database/tables/trees'

/** A type of feature that tasks can look for in the sample town. */
interface FeatureType {
  table: Table
  /** The field that distinguishes the features. */
  nameField: string
  /** The field with the date, for events. */
  dateField?: string
  /** What can be measured besides the number of features. */
  unit?: 'km' | 'ha'
}

const featureTypes: Record<string, FeatureType> = {
  Buildings: { table: buildings, nameField: 'ADDRESS' },
  Parcels: { table: parcels, nameField: 'PARCEL_NO', unit: 'ha' },
  Streets: { table: streets, nameField: 'NAME', unit: 'km' },
  'Green areas': { table: greenery, nameField: 'KIND', unit: 'ha' },
  Trees: { table: trees, nameField: 'SPECIES' },
  'Street lamps': { table: lamps, nameField: 'LAMP_NO' },
  'Bus and tram stops': { table: stops, nameField: 'NAME' },
  Monuments: { table: monuments, nameField: 'NAME' },
  Collisions: { table: collisions, nameField: 'SEVERITY', dateField: 'HAPPENED' },
}
export default featureTypes

export const featureTypeNames = Object.keys(featureTypes)

/** The SQL expression for a feature's name. Codes are replaced by their descriptions. */
export function nameSql({ table, nameField }: FeatureType, alias: string): string {
  const column = `${alias}.${quote(nameField)}`
  const domain = table.fields.find((field) => field.name === nameField)?.domain
  if (domain?.type !== 'codedValue') return column
  const cases = domain.codedValues.map(({ code, name }) => `WHEN ${literal(code)} THEN ${literal(name)}`)
  return `CASE ${column} ${cases.join(' ')} ELSE ${column} END`
}

function literal(text: string | number): string {
  return `'${String(text).replaceAll("'", "''")}'`
}
