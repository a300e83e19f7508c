import { readFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import type { GeometryCollection, Topology } from 'topojson-specification'

type Named = GeometryCollection<{ name: string }>
export type World = Topology<{ countries: Named }>
export type UnitedStates = Topology<{ counties: Named; states: Named }>

const { resolve } = createRequire(import.meta.url)

export function readWorld(): World {
  return JSON.parse(readFileSync(resolve('world-atlas/countries-50m.json'), 'utf8'))
}

export function readUnitedStates(): UnitedStates {
  return JSON.parse(readFileSync(resolve('us-atlas/counties-10m.json'), 'utf8'))
}
