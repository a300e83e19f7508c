import type { GeoJson } from '../geometry/json'
import ServiceFault from '../ServiceFault'
import { readText } from './encodings'
import type { FileFeature, FileLayer } from './FileLayer'
import layersOf from './layersOf'

interface Feature {
  type?: string
  features?: Feature[]
  geometry?: GeoJson | null
  properties?: Record<string, unknown> | null
}

export default function readGeoJson(name: string, data: Uint8Array): FileLayer[] {
  const text = readText(name, data)
  let root: Feature
  try {
    root = JSON.parse(text)
  } catch (error) {
    throw new ServiceFault(400, `"${name}" is broken: ${(error as Error).message}`)
  }
  const list = root?.type === 'FeatureCollection' ? root.features : [root]
  const isSound = Array.isArray(list) && list.every((feature) => feature?.type === 'Feature')
  if (!isSound) throw new ServiceFault(400, `"${name}" holds no GeoJSON features.`)
  const features = list.map(({ geometry = null, properties }, index): FileFeature => {
    if (geometry && !isInDegrees(geometry.coordinates))
      throw new ServiceFault(400, `Feature ${index + 1} of "${name}" doesn't lie in degrees.`)
    return { geometry, attributes: properties ?? {} }
  })
  return layersOf(name, features)
}

export function isInDegrees(coordinates: unknown): boolean {
  if (!Array.isArray(coordinates)) return false
  if (!Array.isArray(coordinates[0])) return Math.abs(coordinates[0]) <= 540 && Math.abs(coordinates[1]) <= 90
  return coordinates.every(isInDegrees)
}
