// Writes the definitions of all coordinate systems that the database knows and the page can compute with. Run it again
// when you update either library: node scripts/make/systems.mjs
import { writeFileSync } from 'node:fs'
import { PGlite } from '@electric-sql/pglite'
import { postgis } from '@electric-sql/pglite-postgis'
import proj4 from 'proj4'
import listTransformations from './listTransformations.mjs'
import queryRegistry from './registry.mjs'
import systemNames from './systemNames.mjs'
import writeSystemTables from './systemTables.mjs'

const folder = new URL('../../app/corvane/geometry/generated/', import.meta.url)
const database = await PGlite.create({ extensions: { postgis } })
await database.exec('CREATE EXTENSION IF NOT EXISTS postgis')
const { rows } = await database.query(
  'SELECT srid, trim(proj4text) AS text, srtext FROM spatial_ref_sys ORDER BY srid',
)
await database.close()

// Many IDs have the same definition. Write it once, after its IDs.
const idsByDefinition = new Map()
for (const { srid, text } of rows) {
  const definition = shorten(text ?? '')
  if (canCompute(definition))
    idsByDefinition.set(definition, [...(idsByDefinition.get(definition) ?? []), srid])
}
const lines = [...idsByDefinition]
  .sort(([a], [b]) => (a < b ? -1 : 1))
  .map(([text, list]) => `${list.join()} ${text}`)
writeFileSync(new URL('systems.txt', folder), `${lines.join('\n')}\n`)
const geographic = rows.map(({ srid, text }) => [srid, text?.startsWith('+proj=longlat')])
writeFileSync(new URL('geographic.txt', folder), `${rangesOf(geographic)}\n`)
writeFileSync(new URL('northFirst.txt', folder), `${rangesOf(readFirstAxes())}\n`)
const definitions = new Map(
  [...idsByDefinition].flatMap(([text, list]) => list.map((id) => [id, toProj4(text)])),
)
writeFileSync(
  new URL('datumTransformations.txt', folder),
  `${listTransformations((id) => definitions.get(id)).join('\n')}\n`,
)
// The page and the services share no files, so write a copy for each.
for (const target of [folder, new URL('../../services/geometry/', import.meta.url)])
  writeFileSync(
    new URL('systemNames.txt', target),
    `${systemNames((id) => definitions.has(Number(id))).join('\n')}\n`,
  )
console.log(`${rows.length} systems, ${lines.length} definitions`)
writeSystemTables(rows, new URL('../../app/kesto/SpatialReference/', import.meta.url))

/** The selected IDs as ranges. A range can include IDs that don't exist. */
function rangesOf(systems) {
  const ranges = []
  let isOpen = false
  for (const [id, isSelected] of systems) {
    if (isSelected && isOpen) ranges.at(-1)[1] = id
    else if (isSelected) ranges.push([id])
    isOpen = isSelected
  }
  return ranges.map((range) => range.join('-')).join(' ')
}

/** Whether the coordinates of each system start with the northing or the latitude. */
function readFirstAxes() {
  return queryRegistry(`SELECT CAST(c.code AS INTEGER) AS id,
      a.name LIKE 'North%' OR a.name LIKE 'South%' OR a.name LIKE '%latitude'
    FROM axis a JOIN (
      SELECT auth_name, code, coordinate_system_auth_name, coordinate_system_code FROM projected_crs UNION ALL
      SELECT auth_name, code, coordinate_system_auth_name, coordinate_system_code FROM geodetic_crs
      WHERE type = 'geographic 2D') c USING (coordinate_system_auth_name, coordinate_system_code)
    WHERE c.auth_name = 'EPSG' AND coordinate_system_order = 1 ORDER BY id`)
}

function toProj4(definition) {
  return `+${definition.replaceAll(' ', ' +')} +no_defs`
}

/** Removes what the page doesn't need: defaults, heights, and datum grids that it doesn't have. */
function shorten(text) {
  return text
    .replace('+datum=NAD27', '+ellps=clrk66 +towgs84=-8,160,176')
    .replace(
      /\+(no_defs|wktext|type=crs|units=m|vunits=\S+|geoidgrids=\S+|no_uoff|k(_0)?=1|[xy]_0=0)(?= |$)/g,
      (part) => (part === '+no_uoff' ? part : ''),
    )
    .replace(/\+nadgrids=(?!@null)\S+/, '')
    .replace(/^\+proj=eqc .*\+datum=WGS84/, (part) => part.replace('+datum=WGS84', sphere(6378137)))
    .replace(/\+R_A (.*)\+datum=WGS84/, `$1${sphere(6371007.1809)}`)
    .replace(/(\.\d*?)0+(?= |$|,)/g, (_, digits) => (digits === '.' ? '' : digits))
    .split(/\s+/)
    .filter(Boolean)
    .map((part) => part.slice(1))
    .join(' ')
}

/** Specify the radius, because the two libraries would replace the ellipsoid with spheres of different sizes. */
function sphere(radius) {
  return `+a=${radius} +b=${radius} +nadgrids=@null`
}

function canCompute(definition) {
  if (!definition || definition.startsWith('proj=geocent')) return false
  // Leave out the systems of other planets and moons, which the map can't show.
  const radius = Number(/\b[aR]=([\d.]+)/.exec(definition)?.[1] ?? 6378137)
  if (radius < 6.3e6 || radius > 6.45e6) return false
  try {
    proj4(toProj4(definition)).forward([10, 10])
    return true
  } catch (error) {
    // A point out of range causes a clear error, which is fine. An unsupported projection fails in other ways.
    return error instanceof Error && !(error instanceof TypeError) && !/projection/i.test(error.message)
  }
}
