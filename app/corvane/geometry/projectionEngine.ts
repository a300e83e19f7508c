import proj4 from 'proj4'
import type { SpatialReferenceJSON } from '../SpatialReference'
import {
  type DatumTransformation,
  findTransformation,
  loadGrids,
  parseDatumTransformations,
  withTransformation,
} from './datumTransformations'
import parseSystemNames, { type SystemIds } from './parseSystemNames'
import { standardWkid } from './systems'
import type { Mapping } from './transform'

export type Projector = Mapping

const definitions = new Map<number | string, string>()
const projectors = new Map<string, Projector>()
/** Transformations to WGS 84, by the IDs of systems with an old datum. */
let datumTransformations = new Map<number, DatumTransformation[]>()
let systemTable: Promise<Map<number, string>> | null = null
/** The IDs that were found for names in text definitions. */
const idsByText = new Map<number | string, SystemIds>()

/** Loads the definition of a system: by the rule for its family, from the table of all systems, or from its text. */
export async function loadDefinition(reference: SpatialReferenceJSON): Promise<void> {
  if (definitionOf(reference)) return
  const wkid = standardWkid(reference)
  if (wkid != null) {
    systemTable ??= readTable().catch((error) => {
      systemTable = null
      throw error
    })
    const definitionsById = await systemTable
    const found = definitionsById.get(wkid) ?? definitionsById.get(reference.wkid ?? wkid)
    if (found) {
      await loadGrids(datumTransformations.get(wkid) ?? [])
      definitions.set(wkid, found)
      return
    }
  }
  if (!reference.wkt) throw new Error(`There is no coordinate system ${wkid}.`)
  await loadDefinitionFromText(reference.wkt, wkid ?? reference.wkt)
}

async function loadDefinitionFromText(text: string, key: number | string) {
  const { default: table } = await import('./generated/systemNames.txt?raw')
  const ids = parseSystemNames(table)(text)
  if (ids.system) await loadDefinition({ wkid: ids.system })
  // Throws if the text isn't a usable definition.
  else proj4(text)
  if (ids.datum) await loadDefinition({ wkid: ids.datum })
  idsByText.set(key, ids)
  definitions.set(key, ids.datum ? text.replace(/DATUM\s*\[\s*"[^"]*"/i, 'DATUM["unknown"') : text)
}

export function definitionOf(reference: SpatialReferenceJSON): string | undefined {
  const { system } = getIds(reference)
  const wkid = system ?? standardWkid(reference)
  return (
    definitions.get(wkid ?? reference.wkt ?? '') ??
    (wkid == null ? undefined : (commonDefinitions[wkid] ?? getUtmDefinition(wkid)))
  )
}

function getIds(reference: SpatialReferenceJSON): SystemIds {
  return idsByText.get(standardWkid(reference) ?? reference.wkt ?? '') ?? {}
}

export function projectorBetween(from: SpatialReferenceJSON, to: SpatialReferenceJSON): Projector | null {
  const [source, target] = [definitionOf(from), definitionOf(to)]
  if (!source || !target) return null
  const [idsFrom, idsTo] = [getIds(from), getIds(to)]
  const [datumFrom, datumTo] = [idsFrom.datum, idsTo.datum]
  if (datumFrom || datumTo) {
    // If a text only names its datum, convert through the geographic system that has the same datum.
    const convertDatum = projectorBetween(
      datumFrom ? { wkid: datumFrom } : from,
      datumTo ? { wkid: datumTo } : to,
    )!
    const toDegrees: Projector = datumFrom ? createProjector(source, wgs84Definition) : (position) => position
    const fromDegrees: Projector = datumTo ? createProjector(wgs84Definition, target) : (position) => position
    return (position) => fromDegrees(convertDatum(toDegrees(position)))
  }
  const [idFrom, idTo] = [idsFrom.system ?? standardWkid(from) ?? 0, idsTo.system ?? standardWkid(to) ?? 0]
  const [transformationsFrom, transformationsTo] = [
    datumTransformations.get(idFrom),
    datumTransformations.get(idTo),
  ]
  // Systems with the same datum need no conversion between datums.
  if (transformationsFrom === transformationsTo) return createProjector(source, target)
  // The key contains the IDs, because systems on different datums may have the same definition.
  return getOrCreate(`${idFrom} ${source} ⇒ ${idTo} ${target}`, () => {
    const toDegrees = transformationsFrom
      ? createProjectorFromDatum(source, transformationsFrom)
      : createProjector(source, wgs84Definition)
    const fromDegrees = transformationsTo
      ? createProjectorToDatum(target, transformationsTo)
      : createProjector(wgs84Definition, target)
    return (position) => fromDegrees(toDegrees(position))
  })
}

function createProjectorFromDatum(definition: string, transformations: DatumTransformation[]): Projector {
  const approximate = createProjector(definition, wgs84Definition)
  const getProjector = cacheProjectors((transformation) =>
    createProjector(withTransformation(definition, transformation), wgs84Definition),
  )
  return (position) => getProjector(findTransformation(transformations, approximate(position)))(position)
}

function createProjectorToDatum(definition: string, transformations: DatumTransformation[]): Projector {
  const getProjector = cacheProjectors((transformation) =>
    createProjector(wgs84Definition, withTransformation(definition, transformation)),
  )
  return (position) => getProjector(findTransformation(transformations, position))(position)
}

/** Creates the projector for each transformation only once. */
function cacheProjectors(create: (transformation: DatumTransformation | undefined) => Projector) {
  const cache = new Map<DatumTransformation | undefined, Projector>()
  return (transformation: DatumTransformation | undefined): Projector => {
    const projector = cache.get(transformation) ?? create(transformation)
    cache.set(transformation, projector)
    return projector
  }
}

function createProjector(source: string, target: string): Projector {
  return getOrCreate(`${source} → ${target}`, () => {
    const converter = proj4(source, target)
    return (position) => {
      // Locations outside the range of a projection have no coordinates in it.
      if (!Number.isFinite(position[0]) || !Number.isFinite(position[1])) return [Number.NaN, Number.NaN]
      const [x, y] = converter.forward([position[0], position[1]], true)
      return [x!, y!]
    }
  })
}

function getOrCreate(key: string, create: () => Projector): Projector {
  const projector = projectors.get(key) ?? create()
  projectors.set(key, projector)
  return projector
}

/** Meters per unit of a loaded system that isn't geographic. */
export function metersPerUnit(reference: SpatialReferenceJSON): number | undefined {
  const definition = definitionOf(reference)
  return definition ? ((proj4.Proj(definition) as { to_meter?: number }).to_meter ?? 1) : undefined
}

const wgs84Definition = '+proj=longlat +datum=WGS84 +no_defs'

const commonDefinitions: Record<number, string> = {
  3857: '+proj=merc +a=6378137 +b=6378137 +nadgrids=@null +no_defs',
  4326: wgs84Definition,
  4269: '+proj=longlat +datum=NAD83 +no_defs',
  4258: '+proj=longlat +ellps=GRS80 +no_defs',
}

/** The definition of a universal transverse Mercator zone, whose number is part of its ID. */
function getUtmDefinition(wkid: number): string | undefined {
  const zone = wkid % 100
  if (zone < 1 || zone > 60) return
  const parameters = { 326: 'datum=WGS84', 327: 'datum=WGS84 +south' }[Math.floor(wkid / 100)]
  return parameters && `+proj=utm +zone=${zone} +${parameters} +units=m +no_defs`
}

async function readTable(): Promise<Map<number, string>> {
  const [{ default: systemsText }, { default: transformationsText }] = await Promise.all([
    import('./generated/systems.txt?raw'),
    import('./generated/datumTransformations.txt?raw'),
  ])
  datumTransformations = parseDatumTransformations(transformationsText)
  const table = new Map<number, string>()
  for (const line of systemsText.split(/\r?\n/)) {
    const separatorIndex = line.indexOf(' ')
    const definition = `+${line.slice(separatorIndex + 1).replaceAll(' ', ' +')} +no_defs`
    for (const id of line.slice(0, separatorIndex).split(',')) table.set(Number(id), definition)
  }
  return table
}
