import { readFileSync, writeFileSync } from 'node:fs'
import { tsImport } from 'tsx/esm/api'
import { readShifts } from './listTransformations.mjs'
import queryRegistry from './registry.mjs'

const { default: unitUtils } = await tsImport(
  '../../app/kesto/SpatialReference/unitUtils.ts',
  import.meta.url,
)
/** The page's names for linear units, with their length in meters. */
const linearUnits = unitUtils.getProjectUnits().map((name) => [name, unitUtils.getUnitRate(name, 'METER')])
const angularUnits = { degree: 'UNIT["DEGREE",0.0174532925199433]', grad: 'UNIT["GRAD",0.01570796326794897]' }
/** IDs that are used for Web Mercator. They all mean the same as the first one. */
const webMercator = [3857, 3785, 102100, 102113, 900913]

/** Writes the tables of systems and datum transformations in `kesto/SpatialReference`, from the database's register. */
export default function writeSystemTables(rows, folder) {
  const systems = readSystems(rows)
  const wkids = systems.map(({ wkid }) => wkid)
  const labels = systems.map(({ text }) => /"([^"]*)"/.exec(text)[1])
  const details = systems.map(({ text }) => text)
  write('wkid.json', { wkids, labels })
  write('wkidDetails.json', { wkids, labels, details })
  write('cs.json', {
    wkids,
    labels,
    units: details.map((text) => /.*UNIT\["([^"]*)"/.exec(text)[1]),
    projSR: details.map((text) => text.startsWith('PROJCS')),
    spheroids: details.map((text) => {
      const index = text.startsWith('PROJCS') ? details.indexOf(geographicPart(text)) : -1
      return index < 0 ? null : wkids[index]
    }),
  })
  const transformations = readTransformations()
  write('transform.json', {
    tfWkids: transformations.map(([id]) => id),
    labels: transformations.map(([, name]) => name),
  })
  console.log(`${systems.length} systems with names, ${transformations.length} transformations`)

  function write(name, content) {
    writeFileSync(new URL(name, folder), `${JSON.stringify(content)}\n`)
  }
}

function readSystems(rows) {
  const systems = rows
    .filter(({ srtext }) => /^(GEOGCS|PROJCS)\[/.test(srtext) && isOnEarth(srtext))
    .map(({ srid, srtext }) => ({ wkid: srid, text: simplify(srtext) }))
  // The register rounds the same geographic system in different ways. Use the system's own description everywhere.
  const geographic = new Map()
  for (const { text } of systems) {
    const name = nameOf(text)
    if (text.startsWith('GEOGCS') && !geographic.has(name)) geographic.set(name, text)
  }
  for (const system of systems) {
    if (!system.text.startsWith('PROJCS')) continue
    const part = geographicPart(system.text)
    system.text = system.text.replace(part, () => geographic.get(nameOf(part)) ?? part)
  }
  const mercator = systems.find(({ wkid }) => wkid === webMercator[0])
  for (const system of systems) if (webMercator.includes(system.wkid)) system.text = mercator.text
  return systems
}

/** Leaves out the systems of other planets and moons, which the map can't show. */
function isOnEarth(text) {
  const radius = Number(/SPHEROID\["[^"]*",([\d.]+)/.exec(text)?.[1])
  return radius > 6.3e6 && radius < 6.45e6
}

/**
 * Removes authorities, axes, and datum shifts, which only some descriptions contain. Gives units their common names.
 */
function simplify(text) {
  let [shorter, before] = [text, '']
  while (shorter !== before) {
    before = shorter
    shorter = shorter.replace(/,(AUTHORITY|AXIS|TOWGS84)\[[^[\]]*\]/g, '')
  }
  return shorter.replace(/UNIT\["([^"]*)",([^\]]*)\]/g, (_, name, size) => {
    const angular = angularUnits[name.toLowerCase()]
    if (angular) return angular
    const meters = Number(size)
    const differenceTo = ([, other]) => Math.abs(other / meters - 1)
    const nearest = linearUnits.reduce((best, unit) =>
      differenceTo(unit) < differenceTo(best) ? unit : best,
    )
    // Some units have no name of their own, such as the meter of the former German colonies. They get the nearest one.
    if (differenceTo(nearest) > 2e-5) throw new Error(`There is no name for the unit "${name}" of ${size} m.`)
    return `UNIT["${nearest[0]}",${size}]`
  })
}

function geographicPart(text) {
  return text.slice(text.indexOf('GEOGCS'), text.indexOf('PROJECTION') - 1)
}

function nameOf(text) {
  return /"([^"]*)"/.exec(text)[1]
}

/**
 * The transformations that the geometry service supports, with their names from the database's register. Also writes
 * their parameters to the list that the service uses.
 */
function readTransformations() {
  const file = new URL('../../services/geometry/transformations.json', import.meta.url)
  const entries = Object.entries(JSON.parse(readFileSync(file, 'utf8')))
  const shifts = readShifts()
  const lines = entries.map(([id, [from, to, , isFromOtherRegister]]) => {
    const numbers = shifts.get(`${isFromOtherRegister ? '-' : ''}${id}`).join()
    return `  "${id}": ${JSON.stringify([from, to, numbers, ...(isFromOtherRegister ? [true] : [])]).replaceAll(/,(?=\d+,"|"|true)/g, ', ')}`
  })
  writeFileSync(file, `{\n${lines.join(',\n')}\n}\n`)
  const names = Object.fromEntries(
    queryRegistry(`SELECT (auth_name <> 'EPSG') || code, name FROM coordinate_operation_view
      WHERE table_name <> 'conversion'`),
  )
  return entries.map(([id, [, , , isFromOtherRegister]]) => [
    Number(id),
    names[`${isFromOtherRegister ? 1 : 0}${id}`],
  ])
}
