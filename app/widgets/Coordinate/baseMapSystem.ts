import type CorvaneMap from 'corvane/map'
import readDescription from 'corvane/readDescription'
import type { SpatialReferenceJSON } from 'corvane/SpatialReference'
import unitUtils from 'kesto/SpatialReference/unitUtils'
import type { OutputOptions, OutputSystem } from './OutputSystem'

interface Placed {
  spatialReference?: SpatialReferenceJSON
}

/** What is read of a service's description. */
export interface Description extends Placed {
  units?: string
  tileInfo?: Placed
  extent?: Placed
  initialExtent?: Placed
  fullExtent?: Placed
}

/** Units as services name them. */
const serviceUnits: Record<string, string> = {
  corvaneMeters: 'METER',
  corvaneFeet: 'FOOT',
  corvaneDecimalDegrees: 'DECIMAL_DEGREES',
}

/** Base maps without a description; all of them are in web Mercator. */
const worldwideTypes = [
  ...['OpenStreetMap', 'BingMapsRoad', 'BingMapsHybrid', 'BingMapsAerial'],
  ...['WebTiledLayer', 'VectorTileLayer'],
]

/** The system of a map's lowest layer, in feet or metres as the portal has it, or in degrees on a web Mercator map. */
export async function findBaseMapSystem(map: CorvaneMap, portalUnits: string): Promise<OutputSystem> {
  const [layer] = map.itemInfo?.itemData.baseMap?.baseMapLayers ?? []
  if (layer?.url) {
    const answer = await readDescription<Description>(layer.url)
    const description = await processMapUnits(answer)
    const { spatialReference, extent } = description
    const wkid = spatialReference?.latestWkid ?? spatialReference?.wkid ?? extent?.spatialReference?.wkid
    if (!wkid) throw new Error(`The base map at ${layer.url} names no coordinate system.`)
    return toSystem(wkid, description.units!, portalUnits, map)
  }
  if (!worldwideTypes.includes(layer?.type ?? '')) throw new Error('no baseMap')
  return toSystem(3857, 'corvaneMeters', portalUnits, map)
}

/** The map's own coordinates, where nothing more is known. */
export function systemOfMap({ spatialReference }: CorvaneMap): OutputSystem {
  const isAngular = spatialReference.isWebMercator() || spatialReference.isGeographic()
  return {
    wkid: spatialReference.wkid ?? 0,
    label: '',
    outputUnit: isAngular ? 'DECIMAL_DEGREES' : '',
    options: {
      sameSRWithMap: true,
      defaultUnit: '',
      isGeographicCS: spatialReference.isGeographic(),
      isProjectedCS: !spatialReference.isGeographic(),
      isGeographicUnit: isAngular,
      isProjectUnit: !isAngular,
      unitRate: 1,
    },
  }
}

/** Some services don't say their units; those of their system are in its table. */
export async function processMapUnits(description: Description): Promise<Description> {
  if (description.units) return description
  const { spatialReference, tileInfo, extent, initialExtent, fullExtent } = description
  const reference = spatialReference ?? tileInfo?.spatialReference
  const wkid =
    reference?.latestWkid ??
    reference?.wkid ??
    (extent ?? initialExtent ?? fullExtent)?.spatialReference?.wkid ??
    0
  // The table is large, and most services do without it.
  const { default: srUtils } = await import('kesto/SpatialReference/srUtils')
  await srUtils.loadResource()
  description.units = srUtils.getCSUnit(wkid) ?? ''
  return description
}

type UnitOptions = Pick<OutputSystem, 'outputUnit'> & Omit<OutputOptions, 'sameSRWithMap' | 'defaultUnit'>

export function getUnconfiguredUnitOptions(
  serviceUnit: string,
  portalUnits: string,
  isWebMercator: boolean,
): UnitOptions {
  const unit = unitOf(serviceUnit)
  const isLinear = unitUtils.isProjectUnit(unit)
  const isAngular = unitUtils.isGeographicUnit(unit)
  const outputUnit = isLinear
    ? portalUnits === 'english'
      ? 'FOOT'
      : 'METER'
    : isAngular
      ? unit.toUpperCase()
      : ''
  const options = {
    outputUnit,
    unitRate: isLinear ? unitUtils.getUnitRate(unit, outputUnit) : 1,
    isGeographicUnit: isAngular,
    isGeographicCS: isAngular,
    isProjectUnit: isLinear,
    isProjectedCS: isLinear,
  }
  // Nobody knows the world by metres of web Mercator.
  return isWebMercator
    ? { ...options, outputUnit: 'DECIMAL_DEGREES', isGeographicUnit: true, isProjectUnit: false, unitRate: 1 }
    : options
}

function toSystem(wkid: number, units: string, portalUnits: string, map: CorvaneMap): OutputSystem {
  const { spatialReference: own } = map
  const { outputUnit, ...options } = getUnconfiguredUnitOptions(units, portalUnits, own.isWebMercator())
  return {
    // Some systems go by two ids; by the map's own, its places need no request.
    wkid: own.equals({ wkid }) ? (own.wkid ?? 0) : wkid,
    label: '',
    outputUnit,
    options: { sameSRWithMap: true, defaultUnit: unitOf(units), ...options },
  }
}

function unitOf(serviceUnit: string): string {
  return serviceUnits[serviceUnit] ?? serviceUnit
}
