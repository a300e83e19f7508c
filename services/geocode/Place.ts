export type Position = [longitude: number, latitude: number]
/** In degrees; beyond 180 where land goes on over the date line. */
export type Box = [west: number, south: number, east: number, north: number]

/** Something that has a name or an address and lies somewhere. */
export interface Place {
  kind: Kind
  name: string
  /** Other names that people know it by. */
  also?: string[]
  area: Area
  at: Position
  /** What a map shows of it. */
  box: Box
  /** How far a town goes from its middle, in metres. */
  reach?: number
  /** How well people know it: the power of ten of those who live there. */
  fame: number
  /** A street's houses, by their numbers. */
  houses?: House[]
  /** A sight's own address, and what sort of sight it is. */
  address?: string
  type?: string
}

export interface House {
  number: number
  at: Position
}

/** Where places lie that have this in common. */
export interface Area {
  /** Two letters; none on the sea. */
  country?: string
  countryName?: string
  region?: string
  /** Where people write it: "TX". */
  regionCode?: string
  city?: string
  postal?: string
}

export type Kind = keyof typeof kinds

/** What the answers call each kind, and the categories that it belongs to beside its own type. */
export const kinds = {
  country: { addressType: 'Locality', type: 'Country', category: 'Populated Place' },
  region: { addressType: 'Locality', type: 'State or Province', category: 'Populated Place' },
  city: { addressType: 'Locality', type: 'City', category: 'Populated Place' },
  street: { addressType: 'StreetName', type: 'Street Name', category: 'Address' },
  crossing: { addressType: 'StreetInt', type: 'Intersection', category: 'Address' },
  house: { addressType: 'PointAddress', type: 'Point Address', category: 'Address' },
  /** Between two known houses of its street. */
  betweenHouses: { addressType: 'StreetAddress', type: 'Street Address', category: 'Address' },
  sight: { addressType: 'POI', type: '', category: 'POI' },
  coordinates: { addressType: 'LatLong', type: '', category: 'Coordinate System' },
} as const

export function typeOf({ kind, type }: Place): string {
  return type ?? kinds[kind].type
}

const metresOfDegree = 111_320

/** A box around a point, so many metres to each side. */
export function boxAround([longitude, latitude]: Position, metres: number): Box {
  const high = metres / metresOfDegree
  const wide = Math.min(180, high / Math.max(0.01, Math.cos((latitude * Math.PI) / 180)))
  const round = (degrees: number) => Math.round(degrees * 1e6) / 1e6
  return [longitude - wide, latitude - high, longitude + wide, latitude + high].map(round) as Box
}

/** Metres between two places that don't lie far apart; roughly right for others. */
export function distanceOf([x1, y1]: Position, [x2, y2]: Position): number {
  const wide = Math.abs(x1 - x2) % 360
  const east = Math.min(wide, 360 - wide) * Math.cos((((y1 + y2) / 2) * Math.PI) / 180)
  return Math.hypot(east, y1 - y2) * metresOfDegree
}
