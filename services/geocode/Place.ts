export type Position = [longitude: number, latitude: number]
/** In degrees. Where land continues across the date line, longitudes go beyond 180. */
export type Box = [west: number, south: number, east: number, north: number]

/** Anything with a location and a name or address. */
export interface Place {
  kind: Kind
  name: string
  /** Other names that people know it by. */
  aliases?: string[]
  area: Area
  at: Position
  /** The extent to show on a map. */
  box: Box
  /** The radius of a town in meters. */
  radius?: number
  /** How well known the place is: the base-10 logarithm of its population. */
  prominence: number
  /** The houses on a street, sorted by number. */
  houses?: House[]
  /** The address of a sight, and its type, such as "Park". */
  address?: string
  type?: string
}

export interface House {
  number: number
  at: Position
}

/** The area around a place. Many places share the same one. */
export interface Area {
  /** Two-letter code; missing for places in the open ocean. */
  country?: string
  countryName?: string
  region?: string
  /** Only where addresses include it, such as "TX". */
  regionCode?: string
  city?: string
  postal?: string
}

export type Kind = keyof typeof kinds

/** How responses name each kind of place, and the category that it belongs to besides its type. */
export const kinds = {
  country: { addressType: 'Locality', type: 'Country', category: 'Populated Place' },
  region: { addressType: 'Locality', type: 'State or Province', category: 'Populated Place' },
  city: { addressType: 'Locality', type: 'City', category: 'Populated Place' },
  street: { addressType: 'StreetName', type: 'Street Name', category: 'Address' },
  crossing: { addressType: 'StreetInt', type: 'Intersection', category: 'Address' },
  house: { addressType: 'PointAddress', type: 'Point Address', category: 'Address' },
  /** A house number whose location is estimated from its neighbors on the street. */
  betweenHouses: { addressType: 'StreetAddress', type: 'Street Address', category: 'Address' },
  sight: { addressType: 'POI', type: '', category: 'POI' },
  coordinates: { addressType: 'LatLong', type: '', category: 'Coordinate System' },
} as const

export function typeOf({ kind, type }: Place): string {
  return type ?? kinds[kind].type
}

const metersPerDegree = 111_320

/** A box that extends this many meters from a point to each side. */
export function boxAround([longitude, latitude]: Position, meters: number): Box {
  const latitudeOffset = meters / metersPerDegree
  const longitudeOffset = Math.min(180, latitudeOffset / Math.max(0.01, Math.cos((latitude * Math.PI) / 180)))
  const round = (degrees: number) => Math.round(degrees * 1e6) / 1e6
  return [
    longitude - longitudeOffset,
    latitude - latitudeOffset,
    longitude + longitudeOffset,
    latitude + latitudeOffset,
  ].map(round) as Box
}

/** The distance in meters: accurate for places that are close together, and roughly right for others. */
export function distanceOf([x1, y1]: Position, [x2, y2]: Position): number {
  const difference = Math.abs(x1 - x2) % 360
  const east = Math.min(difference, 360 - difference) * Math.cos((((y1 + y2) / 2) * Math.PI) / 180)
  return Math.hypot(east, y1 - y2) * metersPerDegree
}
