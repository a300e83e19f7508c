import { readFileSync } from 'node:fs'
import proj4 from 'proj4'
import type Database from '../database/Database'
import { firstCustomSystem } from '../database/Database'
import ServiceFault from '../ServiceFault'
import { runUncanceled } from '../turns/requesters'

export interface ReferenceJson {
  wkid?: number
  latestWkid?: number
  wkt?: string
}

/** A reference system that the database can compute with. */
export interface SpatialReference {
  json: ReferenceJson
  /** Its ID in the database. */
  srid: number
  geographic: boolean
  webMercator: boolean
  /** Meters per unit, or 0 for degrees. */
  metersPerUnit: number
}

/** The database lists these systems, but its connection breaks when they are used. */
const unusable = new Set([3752, 7678, 7680, 7906, 7909, 8994, 8997, 20002, 20003, 22300, 22700, 102497])

const aliases: Record<number, number> = {
  // Another ID of the system that all tables use, so their data doesn't have to be projected.
  102100: 3857,
  // The database can convert from this datum only under its current name.
  4317: 4179,
  31700: 3844,
}

/** IDs of reference systems, by the names that well-known texts use. */
const idsByName = new Map(
  readFileSync(new URL('./systemNames.txt', import.meta.url), 'utf8')
    .trim()
    .split(/\r?\n/)
    .flatMap((line) => {
      const [id, ...names] = line.split(' ')
      return names.map((name) => [name, Number(id)] as const)
    }),
)

const cache = new WeakMap<Database, Map<string, Promise<SpatialReference>>>()

/** The longest well-known text in characters, including everything that some programs add. */
const maxLength = 16_000

/** Reads `sr`, `inSR`, and the like: an ID, JSON with `wkid` or `wkt`, or a well-known text. */
export function readSpatialReference(
  database: Database,
  text: string | undefined,
  name = 'sr',
): Promise<SpatialReference> {
  if (!text?.trim()) throw new ServiceFault(400, `The parameter "${name}" is missing.`)
  if (text.length > maxLength) throw invalidReference(name)
  const references = cache.get(database) ?? new Map<string, Promise<SpatialReference>>()
  cache.set(database, references)
  let reference = references.get(text)
  if (!reference) {
    const json = parse(text, name)
    // Other requests may wait for this result, too.
    reference = runUncanceled(() => find(database, json))
    // Callers can send anything, so limit the number of entries, and don't cache failures.
    if (references.size > 500) references.clear()
    references.set(text, reference)
    const forget = () => references.delete(text)
    reference.then(({ srid }) => {
      // The ID of a custom system may be reused for another one, so don't cache it for long.
      if (srid >= firstCustomSystem) setTimeout(forget, 60_000).unref()
    }, forget)
  }
  return reference
}

function parse(text: string, name: string): ReferenceJson {
  if (/^\s*[1-9]\d*\s*$/.test(text)) return { wkid: Number(text) }
  try {
    // Responses repeat this record, so drop everything else that was sent.
    const { wkid, latestWkid, wkt } = JSON.parse(text) as ReferenceJson
    if (typeof wkt === 'string' || Number(latestWkid ?? wkid)) return { wkid, latestWkid, wkt }
  } catch {
    if (/^\s*(PROJCS|GEOGCS|PROJCRS|GEOGCRS|GEODCRS)\s*\[/i.test(text)) return { wkt: text }
  }
  throw invalidReference(name)
}

function invalidReference(name: string): ServiceFault {
  return new ServiceFault(400, `The parameter "${name}" is not a spatial reference.`)
}

async function find(database: Database, json: ReferenceJson): Promise<SpatialReference> {
  if (!json.wkid && !json.latestWkid) return findByText(database, json)
  const ids = [json.latestWkid, json.wkid]
    .map(Number)
    .filter((id) => Number.isInteger(id) && id < 2 ** 31)
    .map((id) => aliases[id] ?? id)
  const rows = await database.query<{ srid: number; srtext: string }>(
    "SELECT srid, srtext FROM spatial_ref_sys WHERE srid = ANY($1::int[]) AND srtext NOT LIKE 'GEOCCS%'",
    [ids.filter((id) => !unusable.has(id))],
  )
  const row = ids.map((id) => rows.find(({ srid }) => srid === id)).find(Boolean)
  if (!row || !isEarthSystem(row.srtext))
    throw new ServiceFault(400, `There is no spatial reference ${json.latestWkid ?? json.wkid}.`)
  return describe(json, row.srid, row.srtext)
}

/**
 * Finds the system that a well-known text describes. The text names its datum, but not how to convert from it. So this
 * looks for one of the database's own systems with the same datum and the same coordinates for the same places.
 */
async function findByText(database: Database, json: ReferenceJson): Promise<SpatialReference> {
  const text = json.wkt!
  const systemId = idOf(text, '^\\s*PROJCR?S', '*')
  if (systemId) return { ...(await find(database, { wkid: systemId })), json }
  // Some texts contain the datum shift.
  const hasShift = /TOWGS84/i.test(text)
  const datumId = hasShift ? undefined : (idOf(text, geographicKeyword) ?? idOf(text, 'DATUM'))
  const geographicId =
    hasShift || !isGeographic(text) ? undefined : await findGeographic(database, text, datumId)
  if (geographicId) return describe(json, geographicId, text)
  if (!datumId) return describe(json, await registerSystem(database, toProjDefinition(text)), text)
  const systems = await database.query<{ srid: number; proj4text: string }>(
    `SELECT srid, proj4text FROM spatial_ref_sys WHERE srid <> ALL($2::int[])
      AND (srid = $1::int OR srtext LIKE 'PROJCS%"EPSG","' || $1::int || '"]],PROJECTION%' AND srtext NOT LIKE '%,WEST]%')
      -- Systems with higher IDs are described better, but those above 32767 only repeat lower ones.
      ORDER BY srid > 32767, srid DESC`,
    [datumId, [...unusable]],
  )
  const projection = projectionOf(text)
  const match =
    projection && systems.find(({ proj4text }) => isEquivalent(projection, projectionOf(proj4text)))
  const base = systems.find(({ srid }) => srid === datumId)
  return describe(
    json,
    match?.srid ?? (await registerSystem(database, toProjDefinition(text, base?.proj4text))),
    text,
  )
}

/**
 * Finds the ID of a geographic system by name, or else by datum. Systems with the Paris meridian or with grads don't
 * have the same ID as their datum.
 */
async function findGeographic(database: Database, text: string, datumId: number | undefined) {
  const name = nameIn(text, geographicKeyword)
  const systems = await database.query<{ srid: number; srtext: string }>(
    `SELECT srid, srtext FROM spatial_ref_sys WHERE srtext LIKE 'GEOGCS%' AND srid <> ALL($1::int[])`,
    [[...unusable]],
  )
  const values = readConstants(text)
  const isSame = (constant: number, index: number) =>
    Math.abs(constant - values[index]) < 1e-6 * Math.max(1, constant)
  const equivalent = systems.filter(
    ({ srtext }) => isEarthSystem(srtext) && readConstants(srtext).every(isSame),
  )
  const found =
    equivalent.find(({ srtext }) => nameIn(srtext, geographicKeyword) === name) ??
    equivalent.find(({ srtext }) => datumId && idOf(srtext, geographicKeyword) === datumId)
  return found?.srid
}

/** The prime meridian, unit, and earth radius of a geographic system. */
function readConstants(text: string): number[] {
  const [, meridian] = /PRIMEM\s*\[\s*"[^"]*"\s*,\s*([-\d.]+)/i.exec(text) ?? []
  const [, axis] = /(?:SPHEROID|ELLIPSOID)\s*\[\s*"[^"]*"\s*,\s*([\d.]+)/i.exec(text) ?? []
  return [Number(meridian ?? 0), unitOf(text) ?? degree, Number(axis)]
}

const degree = Math.PI / 180

/** The last unit in the text is that of the coordinates. */
function unitOf(text: string): number | undefined {
  const units = [...text.matchAll(/UNIT\s*\[\s*"[^"]*"\s*,\s*([\d.eE+-]+)/gi)]
  return units.length ? Number(units.at(-1)![1]) : undefined
}

/** The length is limited, because a pattern without a limit takes forever on some texts. */
const geographicKeyword = 'GEO[A-Z]{1,8}CR?S'

function isGeographic(text: string): boolean {
  return /^\s*(GEOGCS|GEOGCRS|GEODCRS)/i.test(text)
}

/** The name after a keyword, in one spelling, because programs write the same name in many ways. */
function nameIn(text: string, keyword: string): string {
  const [, name = ''] = new RegExp(`${keyword}\\s*\\[\\s*"([^"]*)"`, 'i').exec(text) ?? []
  const simplified = name.replace(/^(GCS|D)_/i, '').replace(/[^a-z0-9]/gi, '')
  return simplified.toLowerCase()
}

function idOf(text: string, keyword: string, prefix = ''): number | undefined {
  return idsByName.get(prefix + nameIn(text, keyword))
}

/** A definition as `proj4` reads it. Angles are in radians. */
interface Projection {
  long0?: number
  lat0?: number
  from_greenwich?: number
  to_meter?: number
  forward(point: { x: number; y: number }): { x: number; y: number }
}

/** Returns undefined if the origin is beyond the poles, because some projections would search for it forever. */
function projectionOf(definition: string): Projection | undefined {
  try {
    const projection = proj4.Proj(definition) as unknown as Projection
    const { lat0 = 0, long0 = 0 } = projection
    return Math.abs(lat0) <= Math.PI / 2 && Math.abs(long0) <= 2 * Math.PI ? projection : undefined
  } catch {
    return undefined
  }
}

/** Whether two systems have the same coordinates for the same places, apart from their datums. */
function isEquivalent(one: Projection, other?: Projection): boolean {
  if (!other) return false
  const { long0 = 0, lat0 = 0 } = one
  const project = (angle: number, system: Projection) => {
    const { from_greenwich: primeMeridian = 0, to_meter: metersPerUnit = 1 } = system
    const { x, y } = system.forward({ x: long0 + angle - primeMeridian, y: lat0 + angle / 2 })
    return [x / metersPerUnit, y / metersPerUnit]
  }
  try {
    return [0.01, 0.03].every((angle) => {
      const [[x1, y1], [x2, y2]] = [project(angle, one), project(angle, other)]
      return Math.abs(x1 - x2) < 0.001 && Math.abs(y1 - y2) < 0.001
    })
  } catch {
    // Some projections have no coordinates for places outside their range.
    return false
  }
}

/** Systems of other planets and moons also break the database's connection. */
function isEarthSystem(text: string): boolean {
  const radius = Number(/(?:SPHEROID|ELLIPSOID)\["[^"]*",\s*([\d.]+)/i.exec(text)?.[1])
  return radius > 6.3e6 && radius < 6.4e6
}

function describe(json: ReferenceJson, srid: number, text: string): SpatialReference {
  return {
    json,
    srid,
    geographic: isGeographic(text),
    webMercator: [3857, 3785, 102100, 102113].includes(srid) || /Mercator_Auxiliary_Sphere/i.test(text),
    metersPerUnit: isGeographic(text) ? 0 : (unitOf(text) ?? 1),
  }
}

/** How many custom systems the database keeps. After the last ID, the first one is used again. */
const maxCustomSystems = 2000
const lastCustomSystem = 998_999

/** Stores a custom system under an ID, because the database transforms fast only between systems that have one. */
async function registerSystem(database: Database, definition: string): Promise<number> {
  const newest = `FROM spatial_ref_sys WHERE srid >= ${firstCustomSystem} ORDER BY age(xmin), srid DESC`
  const text = `WITH existing AS (SELECT srid FROM spatial_ref_sys WHERE proj4text = $1 AND srid >= ${firstCustomSystem}),
      added AS (INSERT INTO spatial_ref_sys (srid, proj4text)
        SELECT coalesce((SELECT nullif(srid, ${lastCustomSystem}) + 1 ${newest} LIMIT 1), ${firstCustomSystem}), $1
        WHERE NOT EXISTS (SELECT FROM existing) RETURNING srid)
    SELECT srid FROM existing UNION ALL SELECT srid FROM added`
  const [, [row]] = await database.transaction([
    // Without this lock, two requests at the same time would get the same ID.
    { text: "SELECT pg_advisory_xact_lock(hashtext('spatial_ref_sys'))" },
    { text, parameters: [definition] },
    { text: `DELETE FROM spatial_ref_sys WHERE srid IN (SELECT srid ${newest} OFFSET ${maxCustomSystems})` },
  ])
  return Number(row.srid)
}

/** Names of projections in well-known texts, and what the database calls them. */
const projections: Record<string, string> = {
  longlat: 'longlat',
  Transverse_Mercator: 'tmerc',
  Gauss_Kruger: 'tmerc',
  Mercator: 'merc',
  Mercator_1SP: 'merc',
  Mercator_2SP: 'merc',
  'Popular Visualisation Pseudo Mercator': 'merc',
  Mercator_Auxiliary_Sphere: 'merc',
  Lambert_Conformal_Conic: 'lcc',
  Lambert_Conformal_Conic_1SP: 'lcc',
  Lambert_Conformal_Conic_2SP: 'lcc',
  Albers: 'aea',
  Albers_Conic_Equal_Area: 'aea',
  Lambert_Azimuthal_Equal_Area: 'laea',
  Azimuthal_Equidistant: 'aeqd',
  Equidistant_Cylindrical: 'eqc',
  Equirectangular: 'eqc',
  Plate_Carree: 'eqc',
  Double_Stereographic: 'sterea',
  Oblique_Stereographic: 'sterea',
  Mollweide: 'moll',
  Robinson: 'robin',
  Sinusoidal: 'sinu',
}

/**
 * Converts a well-known text to a definition made only of checked numbers, because a text that the database can't read
 * makes its connection unusable. The conversion to WGS 84 comes from the text, or from `datumDefinition`.
 */
function toProjDefinition(text: string, datumDefinition = text): string {
  const fault = new ServiceFault(400, 'This spatial reference is not supported.', [text.slice(0, 200)])
  const parsed = projectionOf(text) as Record<string, number | string | number[] | undefined> | undefined
  if (!parsed) throw fault
  try {
    // Reject projections that have no coordinates near their own origin.
    const origin = [Number(parsed.long0 ?? 0), Number(parsed.lat0 ?? 0)].map(
      (angle) => (angle * 180) / Math.PI,
    )
    if (
      !proj4(text)
        .forward([origin[0] + 0.5, Math.min(89, origin[1] + 0.5)])
        .every(Number.isFinite)
    )
      throw fault
  } catch {
    throw fault
  }
  const projection = projections[String(parsed.projName)]
  if (!projection || !(Number(parsed.a) > 0) || !(Number(parsed.b) > 0)) throw fault
  // The database always computes geographic systems in degrees, so grads aren't supported.
  if (projection === 'longlat' && Math.abs((unitOf(text) ?? degree) - degree) > 1e-9) throw fault
  const values: Record<string, unknown> = {}
  for (const [name, key] of Object.entries({
    lat_0: 'lat0',
    lat_1: 'lat1',
    lat_2: 'lat2',
    lat_ts: 'lat_ts',
    lon_0: 'long0',
    pm: 'from_greenwich',
  })) {
    if (parsed[key] !== undefined) values[name] = (Number(parsed[key]) * 180) / Math.PI
  }
  if (projection !== 'longlat') {
    Object.assign(values, {
      k_0: parsed.k0 ?? 1,
      x_0: parsed.x0 ?? 0,
      y_0: parsed.y0 ?? 0,
      to_meter: parsed.to_meter ?? 1,
    })
  }
  if (!Object.values(values).every((value) => Number.isFinite(value))) throw fault
  const numbers = Object.entries(values).map(([name, value]) => `+${name}=${value}`)
  return `+proj=${projection} ${numbers.join(' ')} ${getDatumParameters(datumDefinition, parsed)} +no_defs`
}

/** Some datums are known by name and have tables of shifts. Others have the same shift everywhere. */
function getDatumParameters(datumDefinition: string, { a, b }: Record<string, unknown>): string {
  const [namedDatum] = /\+datum=\w+/.exec(datumDefinition) ?? []
  if (namedDatum) return namedDatum
  const { datum_params: parameters } = proj4.Proj(datumDefinition) as { datum_params?: unknown }
  const shift = Array.isArray(parameters) ? parameters : [0, 0, 0]
  return `+a=${a} +b=${b} +towgs84=${shift.slice(0, 7).map(Number).join(',')}`
}
