import { mesh, neighbors } from 'topojson-client'
import { nameOf, readWorld } from '../atlas'
import { decimal, objectId, text } from '../fields'
import type Table from '../Table'
import type { Shape } from '../Table'

/** The border between each pair of neighboring countries. */
const table: Table = {
  name: 'borders',
  geometryType: 'corvaneGeometryPolyline',
  fields: [objectId, text('NAME', 'Between', 120), decimal('LENGTH_KM', 'Length (km)')],
  *records() {
    const world = readWorld()
    const { geometries } = world.objects.countries
    for (const [index, others] of neighbors(geometries).entries()) {
      for (const other of others.filter((neighbor) => neighbor > index)) {
        const pair = {
          type: 'GeometryCollection' as const,
          geometries: [geometries[index], geometries[other]],
        }
        const line = mesh(world, pair, (a, b) => a !== b)
        const names = pair.geometries.map(nameOf)
        yield { geometry: line as Shape, attributes: { NAME: names.sort().join(' – ') } }
      }
    }
  },
  completion: [
    `UPDATE borders SET "LENGTH_KM" = round((ST_Length(ST_Transform(shape, 4326)::geography) / 1000)::numeric, 1)`,
  ],
}
export default table
