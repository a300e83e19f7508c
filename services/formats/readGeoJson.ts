import { constants } from 'node:buffer'
import type { GeoJson } from '../geometry/json'
import ServiceFault from '../ServiceFault'
import { readText } from './encodings'
import type { FileFeature, FileLayer } from './FileLayer'
import layersOf from './layersOf'
import restoreCutNames from './restoreCutNames'

interface Feature {
  type?: string
  id?: unknown
  features?: Feature[]
  geometry?: GeoJson | null
  properties?: Record<string, unknown> | null
}

export default function readGeoJson(name: string, data: Uint8Array, isUnlimited = false): FileLayer[] {
  let root: Feature
  try {
    const parse = (part: Uint8Array) => JSON.parse(keepDigits(readText(name, part, undefined, isUnlimited)))
    root =
      data.length > constants.MAX_STRING_LENGTH ? parseInParts(data, parse) : parse(restoreCutNames(data))
  } catch (error) {
    if (error instanceof ServiceFault) throw error
    throw new ServiceFault(400, `"${name}" is damaged: ${(error as Error).message}`)
  }
  const list = root?.type === 'FeatureCollection' ? root.features : [root]
  const isValid = Array.isArray(list) && list.every((feature) => feature?.type === 'Feature')
  if (!isValid) throw new ServiceFault(400, `"${name}" has no GeoJSON features.`)
  const key = keyFor(list)
  const features = list.map(({ id, geometry, properties }, index): FileFeature => {
    const attributes = { ...(id != null && { [key]: id }), ...properties }
    // For features without a location, some programs write empty shapes.
    const coordinates = removeEmptyParts(geometry?.coordinates)
    if (!geometry || !(coordinates.length || geometry.geometries?.length))
      return { geometry: null, attributes }
    if (coordinates.length && !isInDegrees(coordinates))
      throw new ServiceFault(400, `The coordinates of feature ${index + 1} in "${name}" aren't in degrees.`)
    return { geometry: { ...geometry, coordinates }, attributes }
  })
  return layersOf(name, features, isUnlimited)
}

/**
 * Parses the root of a file that exceeds the maximum length of a string. The items of its lists are parsed one by one,
 * and replaced by their indexes in the rest.
 */
function parseInParts(data: Uint8Array, parse: (part: Uint8Array) => Feature): Feature {
  const items: Uint8Array[] = []
  const rest: Uint8Array[] = []
  let [depth, start, end, isList, isInString] = [0, 0, 0, false, false]
  for (let index = 0; index < data.length; index++) {
    const character = String.fromCharCode(data[index])
    if (isInString && character === '\\') index++
    else if (character === '"') isInString = !isInString
    else if (isInString) continue
    else if (character === '{' || character === '[') {
      depth++
      if (depth === 2) isList = character === '['
      if (depth === 3) start = index
    } else if (character === '}' || character === ']') {
      if (depth === 3 && isList) {
        rest.push(data.subarray(end, start), Buffer.from(`[${items.length}]`))
        end = index + 1
        items.push(data.subarray(start, end))
      }
      depth--
    }
  }
  const root = parse(Buffer.concat([...rest, data.subarray(end)]))
  const features = root.features?.map?.((item) => (Array.isArray(item) ? parse(items[item[0]]) : item))
  return { ...root, features }
}

export function isInDegrees(coordinates: unknown): boolean {
  if (!Array.isArray(coordinates)) return false
  if (!Array.isArray(coordinates[0])) return Math.abs(coordinates[0]) <= 540 && Math.abs(coordinates[1]) <= 90
  return coordinates.every(isInDegrees)
}

function removeEmptyParts(coordinates: unknown): unknown[] {
  if (!Array.isArray(coordinates)) return []
  if (typeof coordinates[0] === 'number') return coordinates
  return coordinates.map(removeEmptyParts).filter(({ length }) => length)
}

/** The name of the column for feature IDs. It gets a number if a property with that name has other values. */
function keyFor(features: Feature[]): string {
  const isTaken = (key: string) =>
    features.some(({ id, properties }) => id != null && properties?.[key] != null && properties[key] !== id)
  let key = 'id'
  for (let number = 1; isTaken(key); number++) key = `id_${number}`
  return key
}

/** Converts whole numbers that are too long to be exact to text. */
function keepDigits(text: string): string {
  if (!/[^\d.]\d{16,}\s*[,}\]]/.test(text)) return text
  return text.replace(/"(?:[^"\\]|\\.)*"|-?\d+(?:\.\d+)?(?:e[+-]?\d+)?/gi, (part) =>
    /^-?\d{16,}$/.test(part) && !Number.isSafeInteger(Number(part)) ? `"${part}"` : part,
  )
}
