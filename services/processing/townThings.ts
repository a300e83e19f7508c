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
interface Thing {
  table: Table
  /** The field that distinguishes the features. */
  name: string
  /** The field with the date, for events. */
  date?: string
  /** What can be measured besides the number of features. */
  unit?: 'km' | 'ha'
}

const things: Record<string, Thing> = {
  Buildings: { table: buildings, name: 'ADDRESS' },
  Parcels: { table: parcels, name: 'PARCEL_NO', unit: 'ha' },
  Streets: { table: streets, name: 'NAME', unit: 'km' },
  'Green areas': { table: greenery, name: 'KIND', unit: 'ha' },
  Trees: { table: trees, name: 'SPECIES' },
  'Street lamps': { table: lamps, name: 'LAMP_NO' },
  'Bus and tram stops': { table: stops, name: 'NAME' },
  Monuments: { table: monuments, name: 'NAME' },
  Collisions: { table: collisions, name: 'SEVERITY', date: 'HAPPENED' },
}
export default things

export const thingNames = Object.keys(things)

/** The SQL expression for a feature's name. Codes are replaced by their descriptions. */
export function nameIn({ table, name }: Thing, alias: string): string {
  const column = `${alias}.${quote(name)}`
  const domain = table.fields.find((field) => field.name === name)?.domain
  if (domain?.type !== 'codedValue') return column
  const cases = domain.codedValues.map(({ code, name }) => `WHEN ${literal(code)} THEN ${literal(name)}`)
  return `CASE ${column} ${cases.join(' ')} ELSE ${column} END`
}

function literal(text: string | number): string {
  return `'${String(text).replaceAll("'", "''")}'`
}
