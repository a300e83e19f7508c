import proj4 from 'proj4'
import type { SpatialReferenceJSON } from '../SpatialReference'
import { type DatumWay, goingBy, loadGrids, readDatumWays, wayAt } from './datumWays'
import systemNames, { type Named } from './systemNames'
import { standardWkid } from './systems'
import type { Mapping } from './transform'

export type Projector = Mapping

const definitions = new Map<number | string, string>()
const projectors = new Map<string, Projector>()
/** Conversions to WGS 84, by the IDs of systems with an old datum. */
let datumWays = new Map<number, DatumWay[]>()
let all: Promise<Map<number, string>> | null = null
/** The IDs that were found for names in text definitions. */
const named = new Map<number | string, Named>()

/** Finds the definition of a system: by the rule for its family, in the table of all systems, or in its text. */
export async function define(reference: SpatialReferenceJSON): Promise<void> {
  if (definitionOf(reference)) return
  const wkid = standardWkid(reference)
  if (wkid != null) {
    all ??= readTable().catch((error) => {
      all = null
      throw error
    })
    const table = await all
    const found = table.get(wkid) ?? table.get(reference.wkid ?? wkid)
    if (found) {
      await loadGrids(datumWays.get(wkid) ?? [])
      definitions.set(wkid, found)
      return
    }
  }
  if (!reference.wkt) throw new Error(`There is no coordinate system ${wkid}.`)
  await defineText(reference.wkt, wkid ?? reference.wkt)
}

async function defineText(text: string, key: number | string) {
  const { default: table } = await import('./generated/systemNames.txt?raw')
  const names = systemNames(table)(text)
  if (names.system) await define({ wkid: names.system })
  // Throws if the text isn't a usable definition.
  else proj4(text)
  if (names.datum) await define({ wkid: names.datum })
  named.set(key, names)
  definitions.set(key, names.datum ? text.replace(/DATUM\s*\[\s*"[^"]*"/i, 'DATUM["unknown"') : text)
}

export function definitionOf(reference: SpatialReferenceJSON): string | undefined {
  const { system } = namesIn(reference)
  const wkid = system ?? standardWkid(reference)
  return (
    definitions.get(wkid ?? reference.wkt ?? '') ?? (wkid == null ? undefined : (common[wkid] ?? zone(wkid)))
  )
}

function namesIn(reference: SpatialReferenceJSON): Named {
  return named.get(standardWkid(reference) ?? reference.wkt ?? '') ?? {}
}

export function projectorBetween(from: SpatialReferenceJSON, to: SpatialReferenceJSON): Projector | null {
  const [source, target] = [definitionOf(from), definitionOf(to)]
  if (!source || !target) return null
  const [namesFrom, namesTo] = [namesIn(from), namesIn(to)]
  const [ownFrom, ownTo] = [namesFrom.datum, namesTo.datum]
  if (ownFrom || ownTo) {
    // If a text only names its datum, convert through the geographic system that has the same datum.
    const between = projectorBetween(ownFrom ? { wkid: ownFrom } : from, ownTo ? { wkid: ownTo } : to)!
    const back: Projector = ownFrom ? convert(source, degrees) : (position) => position
    const there: Projector = ownTo ? convert(degrees, target) : (position) => position
    return (position) => there(between(back(position)))
  }
  const [idFrom, idTo] = [
    namesFrom.system ?? standardWkid(from) ?? 0,
    namesTo.system ?? standardWkid(to) ?? 0,
  ]
  const [waysFrom, waysTo] = [datumWays.get(idFrom), datumWays.get(idTo)]
  // Systems with the same datum need no conversion between datums.
  if (waysFrom === waysTo) return convert(source, target)
  // The key contains the IDs, because systems on different datums may have the same definition.
  return known(`${idFrom} ${source} ⇒ ${idTo} ${target}`, () => {
    const back = waysFrom ? fromDatum(source, waysFrom) : convert(source, degrees)
    const there = waysTo ? toDatum(target, waysTo) : convert(degrees, target)
    return (position) => there(back(position))
  })
}

function fromDatum(definition: string, ways: DatumWay[]): Projector {
  const nearly = convert(definition, degrees)
  const by = everyWay((way) => convert(goingBy(definition, way), degrees))
  return (position) => by(wayAt(ways, nearly(position)))(position)
}

function toDatum(definition: string, ways: DatumWay[]): Projector {
  const by = everyWay((way) => convert(degrees, goingBy(definition, way)))
  return (position) => by(wayAt(ways, position))(position)
}

/** Creates the projector for each conversion only once. */
function everyWay(make: (way: DatumWay | undefined) => Projector) {
  const made = new Map<DatumWay | undefined, Projector>()
  return (way: DatumWay | undefined): Projector => {
    const projector = made.get(way) ?? make(way)
    made.set(way, projector)
    return projector
  }
}

function convert(source: string, target: string): Projector {
  return known(`${source} → ${target}`, () => {
    const converter = proj4(source, target)
    return (position) => {
      // Locations outside the range of a projection have no coordinates in it.
      if (!Number.isFinite(position[0]) || !Number.isFinite(position[1])) return [Number.NaN, Number.NaN]
      const [x, y] = converter.forward([position[0], position[1]], true)
      return [x!, y!]
    }
  })
}

function known(key: string, make: () => Projector): Projector {
  const projector = projectors.get(key) ?? make()
  projectors.set(key, projector)
  return projector
}

/** Meters per unit of a loaded system that isn't geographic. */
export function metresPerUnit(reference: SpatialReferenceJSON): number | undefined {
  const definition = definitionOf(reference)
  return definition ? ((proj4.Proj(definition) as { to_meter?: number }).to_meter ?? 1) : undefined
}

const degrees = '+proj=longlat +datum=WGS84 +no_defs'

const common: Record<number, string> = {
  3857: '+proj=merc +a=6378137 +b=6378137 +nadgrids=@null +no_defs',
  4326: degrees,
  4269: '+proj=longlat +datum=NAD83 +no_defs',
  4258: '+proj=longlat +ellps=GRS80 +no_defs',
}

/** The definition of a universal transverse Mercator zone, whose number is part of its ID. */
function zone(wkid: number): string | undefined {
  const number = wkid % 100
  if (number < 1 || number > 60) return
  const family = { 326: 'datum=WGS84', 327: 'datum=WGS84 +south' }[Math.floor(wkid / 100)]
  return family && `+proj=utm +zone=${number} +${family} +units=m +no_defs`
}

async function readTable(): Promise<Map<number, string>> {
  const [{ default: text }, { default: ways }] = await Promise.all([
    import('./generated/systems.txt?raw'),
    import('./generated/datumWays.txt?raw'),
  ])
  datumWays = readDatumWays(ways)
  const table = new Map<number, string>()
  for (const line of text.split(/\r?\n/)) {
    const at = line.indexOf(' ')
    const definition = `+${line.slice(at + 1).replaceAll(' ', ' +')} +no_defs`
    for (const id of line.slice(0, at).split(',')) table.set(Number(id), definition)
  }
  return table
}
