// Writes the definitions of all coordinate systems that the database knows and the page can compute with.
// Run it again when either of the two libraries is renewed: node scripts/systems.mjs
import { writeFileSync } from 'node:fs'
import { PGlite } from '@electric-sql/pglite'
import { postgis } from '@electric-sql/pglite-postgis'
import proj4 from 'proj4'

const target = new URL('../app/corvane/geometry/generated/systems.txt', import.meta.url)
const database = await PGlite.create({ extensions: { postgis } })
await database.exec('CREATE EXTENSION IF NOT EXISTS postgis')
const { rows } = await database.query(
  'SELECT srid, trim(proj4text) AS text FROM spatial_ref_sys ORDER BY srid',
)
await database.close()

// Many ids stand for the same definition: it is written once, after its ids.
const ids = new Map()
for (const { srid, text } of rows) {
  const definition = shorten(text ?? '')
  if (canCompute(definition)) ids.set(definition, [...(ids.get(definition) ?? []), srid])
}
const lines = [...ids].sort(([a], [b]) => (a < b ? -1 : 1)).map(([text, list]) => `${list.join()} ${text}`)
writeFileSync(target, `${lines.join('\n')}\n`)
console.log(`${rows.length} systems, ${lines.length} definitions`)

/** Without what says nothing to the page: defaults, heights, and grids of datum shifts that it doesn't have. */
function shorten(text) {
  return text
    .replace('+datum=NAD27', '+ellps=clrk66 +towgs84=-8,160,176')
    .replace(
      /\+(no_defs|wktext|type=crs|units=m|vunits=\S+|geoidgrids=\S+|no_uoff|k(_0)?=1|[xy]_0=0)(?= |$)/g,
      (part) => (part === '+no_uoff' ? part : ''),
    )
    .replace(/\+nadgrids=(?!@null)\S+/, '')
    .replace(/(\.\d*?)0+(?= |$|,)/g, (_, digits) => (digits === '.' ? '' : digits))
    .split(/\s+/)
    .filter(Boolean)
    .map((part) => part.slice(1))
    .join(' ')
}

function canCompute(definition) {
  if (!definition || definition.startsWith('proj=geocent')) return false
  try {
    const place = proj4(`+${definition.replaceAll(' ', ' +')} +no_defs`)
    return !!place
  } catch {
    return false
  }
}
