import { readdirSync } from 'node:fs'
import proj4 from 'proj4'
import queryRegistry from './registry.mjs'

const degrees = Math.PI / 180
const arcsecond = degrees / 3600
const wgs84 = 4326

/**
 * The transformations from each old datum to WGS 84, in the order in which the database's library chooses them: by
 * location, most accurate first. Each line has the IDs of the systems with that datum, and then each transformation:
 * the box in which it is valid, and its three or seven parameters. The first box that contains a location counts.
 */
export default function listTransformations(definitionOf) {
  const operations = [...readGrids(), ...readOperations()]
  const greenwichSystems = new Map(
    queryRegistry(`SELECT source_crs_code, target_crs_code FROM other_transformation
      WHERE method_code = 9601 AND auth_name = 'EPSG' AND deprecated = 0`),
  )
  const areas = new Map(
    queryRegistry(`SELECT c.code, west_lon, south_lat, east_lon, north_lat FROM geodetic_crs c
      JOIN usage ON object_table_name = 'geodetic_crs' AND object_auth_name = c.auth_name AND object_code = c.code
      JOIN extent e ON e.auth_name = extent_auth_name AND e.code = extent_code
      WHERE c.auth_name = 'EPSG' AND type = 'geographic 2D' AND c.code <> ${wgs84}`).map(([id, ...box]) => [
      id,
      box,
    ]),
  )
  const geographic = [...areas.keys()]
  const projected = queryRegistry(
    "SELECT code, geodetic_crs_code FROM projected_crs WHERE geodetic_crs_auth_name = 'EPSG'",
  )
  const lines = new Map()
  for (const system of geographic) {
    const definition = definitionOf(system)
    const transformations = definition
      ? findTransformations(greenwichSystems.get(system) ?? system, operations, geographic)
      : []
    const used = transformations.filter(
      ({ box }, index) =>
        !transformations.slice(0, index).some((other) => hasParameters(other) && contains(other.box, box)),
    )
    if (!used.length) continue
    const ownShift = readOwnShift(definition)
    const isAreaCovered = !ownShift.some(Boolean) || used.some(({ box }) => contains(box, areas.get(system)))
    if (isAreaCovered && used.every(({ shift }) => isSame(shift, ownShift))) continue
    const ids = [system, ...projected.filter(([, base]) => base === system).map(([id]) => Number(id))]
    const text = used.map(({ box, shift }) => [...box, ...shift].join()).join(' ')
    lines.set(text, [...(lines.get(text) ?? []), ...ids])
  }
  return [...lines].map(([text, ids]) => `${rangesOf(ids)} ${text}`)
}

/** Whether the parameters are known. A transformation with a grid may fail to load, and then the next one is used. */
const hasParameters = ({ shift }) => typeof shift[0] === 'number'

/** The transformation to WGS 84 in a system's own definition. */
function readOwnShift(definition) {
  const [x = 0, y = 0, z = 0, rx = 0, ry = 0, rz = 0, scale] = proj4.Proj(definition).datum.datum_params ?? []
  return [x, y, z, rx / arcsecond, ry / arcsecond, rz / arcsecond, scale ? (scale - 1) * 1e6 : 0]
}

/** Whether two transformations agree to within a few decimeters on the ground. */
function isSame(shift, ownShift) {
  return ownShift.every((value, i) => Math.abs(value - (shift[i] ?? 0)) < (i < 3 ? 0.1 : 0.002))
}

function contains([west, south, east, north], [w, s, e, n]) {
  const isAround = (offset) => west <= w + offset && unwrapEast(west, east) >= unwrapEast(w, e) + offset
  return south <= s && north >= n && [0, 360, -360].some(isAround)
}

function findTransformations(system, operations, geographic) {
  const findDirect = (from, to) =>
    operations.flatMap((operation) => {
      if (operation.from === from && operation.to === to) return [operation]
      return operation.from === to && operation.to === from
        ? [{ ...operation, shift: operation.shift.map((value) => -value) }]
        : []
    })
  const transformations = findDirect(system, wgs84)
  if (!transformations.some(hasParameters)) {
    const indirect = geographic.flatMap((via) => {
      const onward = findDirect(via, wgs84).filter(hasParameters)
      return onward.length
        ? findDirect(system, via).flatMap((first) => onward.flatMap((next) => combine(first, next)))
        : []
    })
    transformations.push(...indirect)
  }
  return transformations.sort(
    (a, b) =>
      a.isOffshore - b.isOffshore ||
      a.accuracy - b.accuracy ||
      areaOf(a.box) - areaOf(b.box) ||
      a.shift.some(Boolean) - b.shift.some(Boolean) ||
      a.name.length - b.name.length ||
      // Their names are numbered, and later ones are better guesses.
      (a.name < b.name ? 1 : -1),
  )
}

function combine(first, next) {
  const [west, south, east, north] = first.box
  const [w, s, e, n] = next.box
  const offset = [0, 360, -360].find(
    (candidate) =>
      Math.max(west, w + candidate) < Math.min(unwrapEast(west, east), unwrapEast(w, e) + candidate),
  )
  if (offset === undefined || Math.max(south, s) >= Math.min(north, n)) return []
  const box = [Math.max(west, w + offset), Math.max(south, s)]
  box.push(Math.min(unwrapEast(west, east), unwrapEast(w, e) + offset), Math.min(north, n))
  return [
    {
      box: [wrapLongitude(box[0]), box[1], wrapLongitude(box[2]), box[3]],
      shift: Array.from({ length: 7 }, (_, i) =>
        Number(((first.shift[i] ?? 0) + (next.shift[i] ?? 0)).toFixed(4)),
      ),
      accuracy: first.accuracy + next.accuracy,
      name: first.name + next.name,
      isOffshore: first.isOffshore || next.isOffshore,
    },
  ]
}

const unwrapEast = (west, east) => (east < west ? east + 360 : east)
const wrapLongitude = (longitude) =>
  longitude > 180 ? longitude - 360 : longitude < -180 ? longitude + 360 : longitude

function areaOf([west, south, east, north]) {
  return (unwrapEast(west, east) - west) * (Math.sin(north * degrees) - Math.sin(south * degrees))
}

/** The transformations that use one of the page's shift grids. Each has the grid's name instead of parameters. */
function readGrids() {
  const names = readdirSync(new URL('../../app/corvane/geometry/grids/', import.meta.url))
  return queryRegistry(`SELECT source_crs_code, target_crs_code, accuracy, grid_name, g.name,
      west_lon, south_lat, east_lon, north_lat
    FROM grid_transformation g
    JOIN usage ON object_table_name = 'grid_transformation' AND object_auth_name = g.auth_name AND object_code = g.code
    JOIN extent e ON e.auth_name = extent_auth_name AND e.code = extent_code
    WHERE g.auth_name = 'EPSG' AND g.deprecated = 0 AND target_crs_code = ${wgs84}`)
    .filter(([, , , grid]) => names.includes(grid))
    .map(([from, to, accuracy, grid, name, ...box]) => ({
      from,
      to,
      accuracy,
      name,
      box,
      isOffshore: false,
      shift: [grid.replace(/\.\w+$/, '')],
    }))
}

/** The transformations with three or seven parameters. */
function readOperations() {
  return queryRegistry(`SELECT source_crs_code, target_crs_code, accuracy, ${shiftColumns},
      west_lon, south_lat, east_lon, north_lat, e.description, h.name
    FROM helmert_transformation_table h
    JOIN usage u ON object_table_name = 'helmert_transformation' AND object_auth_name = h.auth_name AND object_code = h.code
    JOIN extent e ON e.auth_name = extent_auth_name AND e.code = extent_code
    ${shiftUnits}
    WHERE h.auth_name = 'EPSG' AND h.deprecated = 0 AND method_code IN (9603, 9606, 9607, 9636, 1063)
      AND NOT EXISTS (SELECT 1 FROM supersession JOIN helmert_transformation_table n
        ON n.auth_name = replacement_auth_name AND n.code = replacement_code AND n.deprecated = 0
        WHERE superseded_auth_name = h.auth_name AND superseded_code = h.code
        AND superseded_table_name = 'helmert_transformation' AND replacement_table_name = 'helmert_transformation'
        AND same_source_target_crs)`).map((row) => {
    const [from, to, accuracy] = row
    const [description, name] = row.slice(18)
    return {
      from,
      to,
      accuracy: accuracy ?? 999,
      box: row.slice(14, 18),
      name,
      shift: shiftOf(row.slice(3, 14)).map((value, i) => Number(value.toFixed(i < 3 ? 2 : 4))),
      isOffshore: description.includes('- offshore'),
    }
  })
}

const shiftColumns = `method_code, tx * t.conv_factor, ty * t.conv_factor, tz * t.conv_factor,
  rx * r.conv_factor, ry * r.conv_factor, rz * r.conv_factor, scale_difference * s.conv_factor, px, py, pz`

const shiftUnits = `JOIN unit_of_measure t ON t.auth_name = translation_uom_auth_name AND t.code = translation_uom_code
  LEFT JOIN unit_of_measure r ON r.auth_name = rotation_uom_auth_name AND r.code = rotation_uom_code
  LEFT JOIN unit_of_measure s ON s.auth_name = scale_difference_uom_auth_name AND s.code = scale_difference_uom_code`

/** The three or seven parameters of a transformation, whatever its method. */
function shiftOf([method, tx, ty, tz, ...rest]) {
  // Two of the methods rotate in the opposite direction.
  const sign = [9607, 9636].includes(method) ? -1 : 1
  const [rx, ry, rz] = rest.slice(0, 3).map((angle) => sign * (angle ?? 0))
  const [scale, px, py, pz] = rest.slice(3).map((value) => value ?? 0)
  // Convert a rotation around another point to one around the center of the earth.
  const translation = [
    tx - scale * px + rz * py - ry * pz,
    ty - scale * py - rz * px + rx * pz,
    tz - scale * pz + ry * px - rx * py,
  ]
  const hasRotation = rx || ry || rz || scale
  return hasRotation
    ? [...translation, rx / arcsecond, ry / arcsecond, rz / arcsecond, scale * 1e6]
    : translation
}

/** The parameters of all transformations by ID. IDs from the second register have a minus sign. */
export function readShifts() {
  const rows =
    queryRegistry(`SELECT (CASE h.auth_name WHEN 'EPSG' THEN '' ELSE '-' END) || h.code, ${shiftColumns}
    FROM helmert_transformation_table h ${shiftUnits}`)
  return new Map(
    rows.map(([id, ...numbers]) => [id, shiftOf(numbers).map((value) => Number(value.toFixed(6)))]),
  )
}

function rangesOf(ids) {
  const ranges = []
  for (const id of ids.toSorted((a, b) => a - b)) {
    if (ranges.at(-1)?.[1] === id - 1) ranges.at(-1)[1] = id
    else ranges.push([id, id])
  }
  return ranges.map(([first, last]) => (first === last ? first : `${first}-${last}`)).join()
}
