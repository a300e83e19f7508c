import type CorvaneMap from 'corvane/map'
import readDescription from 'corvane/readDescription'
import type { SpatialReferenceJSON } from 'corvane/SpatialReference'
import unitUtils from 'kesto/SpatialReference/unitUtils'
import type { OutputOptions, OutputSystem } from './OutputSystem'

interface WithReference {
  spatialReference?: SpatialReferenceJSON
}

/** The parts of a service's description that are used here. */
export interface Description extends WithReference {
  units?: string
  tileInfo?: WithReference
  extent?: WithReference
  initialExtent?: WithReference
  fullExtent?: WithReference
}

/** The names of units in service descriptions. */
const serviceUnits: Record<string, string> = {
  corvaneMeters: 'METER',
  corvaneFeet: 'FOOT',
  corvaneDecimalDegrees: 'DECIMAL_DEGREES',
}

/** Types of basemaps without a description. All of them are in Web Mercator. */
const mercatorTypes = [
  ...['OpenStreetMap', 'BingMapsRoad', 'BingMapsHybrid', 'BingMapsAerial'],
  ...['WebTiledLayer', 'VectorTileLayer'],
]

/** The system of the map's lowest layer, in feet or meters depending on the portal, or in degrees for Web Mercator. */
export async function findBaseMapSystem(map: CorvaneMap, portalUnits: string): Promise<OutputSystem> {
  const [layer] = map.itemInfo?.itemData.baseMap?.baseMapLayers ?? []
  if (layer?.url) {
    const response = await readDescription<Description>(layer.url)
    const description = await processMapUnits(response)
    const { spatialReference, extent } = description
    const wkid = spatialReference?.latestWkid ?? spatialReference?.wkid ?? extent?.spatialReference?.wkid
    if (!wkid) throw new Error(`The basemap at ${layer.url} does not specify a coordinate system.`)
    return toSystem(wkid, description.units!, portalUnits, map)
  }
  if (!mercatorTypes.includes(layer?.type ?? '')) throw new Error('no baseMap')
  return toSystem(3857, 'corvaneMeters', portalUnits, map)
}

/** The map's own system, if nothing else is known. */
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

/** Completes a service's description with its units. If they are missing, the table of systems has them. */
export async function processMapUnits(description: Description): Promise<Description> {
  if (description.units) return description
  const { spatialReference, tileInfo, extent, initialExtent, fullExtent } = description
  const reference = spatialReference ?? tileInfo?.spatialReference
  const wkid =
    reference?.latestWkid ??
    reference?.wkid ??
    (extent ?? initialExtent ?? fullExtent)?.spatialReference?.wkid ??
    0
  // Load the table only if necessary: it is large, and most services don't need it.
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
  // Users don't know locations by their Web Mercator coordinates in meters.
  return isWebMercator
    ? { ...options, outputUnit: 'DECIMAL_DEGREES', isGeographicUnit: true, isProjectUnit: false, unitRate: 1 }
    : options
}

function toSystem(wkid: number, units: string, portalUnits: string, map: CorvaneMap): OutputSystem {
  const { spatialReference: mapReference } = map
  const { outputUnit, ...options } = getUnconfiguredUnitOptions(
    units,
    portalUnits,
    mapReference.isWebMercator(),
  )
  return {
    // Some systems have two IDs. With the map's own ID, its coordinates need no request.
    wkid: mapReference.equals({ wkid }) ? (mapReference.wkid ?? 0) : wkid,
    label: '',
    outputUnit,
    options: { sameSRWithMap: true, defaultUnit: unitOf(units), ...options },
  }
}

function unitOf(serviceUnit: string): string {
  return serviceUnits[serviceUnit] ?? serviceUnit
}
