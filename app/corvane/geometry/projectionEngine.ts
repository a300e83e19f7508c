import proj4 from 'proj4'
import type { SpatialReferenceJSON } from '../SpatialReference'
import { standardWkid } from './systems'
import type { Mapping } from './transform'

export type Projector = Mapping

const definitions = new Map<number | string, string>()
const projectors = new Map<string, Projector>()
let all: Promise<Map<number, string>> | null = null

/** Learns the definition of a system, from its text, by the rule of its family, or from the table of all. */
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
      definitions.set(wkid, found)
      return
    }
  }
  if (!reference.wkt) throw new Error(`There is no coordinate system ${wkid}.`)
  // Throws when the text says nothing that can be computed.
  proj4(reference.wkt)
  definitions.set(wkid ?? reference.wkt, reference.wkt)
}

export function definitionOf(reference: SpatialReferenceJSON): string | undefined {
  const wkid = standardWkid(reference)
  return (
    definitions.get(wkid ?? reference.wkt ?? '') ?? (wkid == null ? undefined : (common[wkid] ?? zone(wkid)))
  )
}

export function projectorBetween(from: SpatialReferenceJSON, to: SpatialReferenceJSON): Projector | null {
  const [source, target] = [definitionOf(from), definitionOf(to)]
  if (!source || !target) return null
  const key = `${source} → ${target}`
  let projector = projectors.get(key)
  if (!projector) {
    const converter = proj4(source, target)
    projector = (position) => {
      // What lies outside a projection's reach has no place in it.
      if (!Number.isFinite(position[0]) || !Number.isFinite(position[1])) return [Number.NaN, Number.NaN]
      const [x, y] = converter.forward([position[0], position[1]], true)
      return [x!, y!]
    }
    projectors.set(key, projector)
  }
  return projector
}

/** Metres of one unit of a loaded system that isn't geographic. */
export function metresPerUnit(reference: SpatialReferenceJSON): number | undefined {
  const definition = definitionOf(reference)
  return definition ? ((proj4.Proj(definition) as { to_meter?: number }).to_meter ?? 1) : undefined
}

const common: Record<number, string> = {
  3857: '+proj=merc +a=6378137 +b=6378137 +nadgrids=@null +no_defs',
  4326: '+proj=longlat +datum=WGS84 +no_defs',
  4269: '+proj=longlat +datum=NAD83 +no_defs',
  4258: '+proj=longlat +ellps=GRS80 +no_defs',
}

/** The numbered zones of the universal transverse Mercator systems. */
function zone(wkid: number): string | undefined {
  const number = wkid % 100
  if (number < 1 || number > 60) return
  const family = { 326: 'datum=WGS84', 327: 'datum=WGS84 +south' }[Math.floor(wkid / 100)]
  return family && `+proj=utm +zone=${number} +${family} +units=m +no_defs`
}

async function readTable(): Promise<Map<number, string>> {
  const { default: text } = await import('./generated/systems.txt?raw')
  const table = new Map<number, string>()
  for (const line of text.split('\n')) {
    const at = line.indexOf(' ')
    const definition = `+${line.slice(at + 1).replaceAll(' ', ' +')} +no_defs`
    for (const id of line.slice(0, at).split(',')) table.set(Number(id), definition)
  }
  return table
}
