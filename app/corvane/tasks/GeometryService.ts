import type Geometry from '../geometry/Geometry'
import type { GeometryJSON, Position } from '../geometry/Geometry'
import { fromJson } from '../geometry/jsonUtils'
import type Polygon from '../geometry/Polygon'
import type Polyline from '../geometry/Polyline'
import type { CancellablePromise } from '../request'
import SpatialReference, { type SpatialReferenceJSON } from '../SpatialReference'
import type AreasAndLengthsParameters from './AreasAndLengthsParameters'
import type BufferParameters from './BufferParameters'
import type DistanceParameters from './DistanceParameters'
import { encodeGeometries, encodeGeometry, encodeReference } from './encoding'
import type LengthsParameters from './LengthsParameters'
import type ProjectParameters from './ProjectParameters'
import type RelationParameters from './RelationParameters'
import Task, { type Callback, type Errback } from './Task'

type Reference = SpatialReference | SpatialReferenceJSON

export interface CutResult {
  /** For each resulting geometry, the index of the input geometry that it was cut from. */
  cutIndexes: number[]
  geometries: Geometry[]
}

export interface Relation {
  geometry1Index: number
  geometry2Index: number
}

export interface ToGeoCoordinateStringParameters {
  sr: Reference | number
  coordinates: number[][]
  /** "MGRS", "USNG", "UTM", "GeoRef", "GARS", "DMS", "DDM" or "DD". */
  conversionType: string
  conversionMode?: string
  numOfDigits?: number
  rounding?: boolean
  addSpaces?: boolean
}

export interface FromGeoCoordinateStringParameters {
  sr: Reference | number
  strings: string[]
  conversionType: string
  conversionMode?: string
}

/** The client of a geometry service. Each operation reports its result with a hook, callbacks, and a promise. */
export default class GeometryService extends Task {
  static UNIT_METER = 9001
  static UNIT_FOOT = 9002
  static UNIT_SURVEY_FOOT = 9003
  static UNIT_FATHOM = 9014
  static UNIT_NAUTICAL_MILE = 9030
  static UNIT_SURVEY_MILE = 9035
  static UNIT_KILOMETER = 9036
  static UNIT_STATUTE_MILE = 9093
  static UNIT_INTERNATIONAL_YARD = 9096
  static UNIT_DECIMETER = 109005
  static UNIT_CENTIMETER = 109006
  static UNIT_MILLIMETER = 109007
  static UNIT_INTERNATIONAL_INCH = 109008
  static UNIT_US_SURVEY_INCH = 109009
  static UNIT_HECTARES = 109401
  static UNIT_ACRES = 109402
  static UNIT_ARES = 109403
  static UNIT_SQUARE_METERS = 109404
  static UNIT_SQUARE_FEET = 109405
  static UNIT_SQUARE_MILES = 109413
  static UNIT_SQUARE_KILOMETERS = 109414
  static UNIT_SQUARE_YARDS = 109442

  override readonly declaredClass = 'corvane.tasks.GeometryService'

  constructor(url: string) {
    super(url.replace(/\/+(?=\?|$)/, ''))
    this._eventMap = {
      'project-complete': ['geometries'],
      'simplify-complete': ['geometries'],
      'buffer-complete': ['geometries'],
      'union-complete': ['geometry'],
      'cut-complete': ['result'],
      'reshape-complete': ['geometry'],
      'auto-complete-complete': ['geometries'],
      'relation-complete': ['relations'],
      'distance-complete': ['distance'],
      'lengths-complete': ['result'],
      'areas-and-lengths-complete': ['result'],
      'to-geo-coordinate-string-complete': ['strings'],
      'from-geo-coordinate-string-complete': ['coordinates'],
    }
    this.registerConnectEvents()
  }

  /** When an operation ends, the hook with its name is called. */
  #perform<ResponseJSON, Result>(
    name: string,
    content: object,
    read: (response: ResponseJSON) => Result,
    callback?: Callback<[Result]>,
    errback?: Errback,
  ): CancellablePromise<Result> {
    const hook = `on${name[0]!.toUpperCase()}${name.slice(1)}Complete`
    return this.sendAndReport(`/${name}`, content, read, { hook, callback, errback })
  }

  /** Converts geometries to another coordinate system. All keep their type, even extents. */
  project(
    parameters: ProjectParameters,
    callback?: Callback<[Geometry[]]>,
    errback?: Errback,
  ): CancellablePromise<Geometry[]> {
    return this.#perform(
      'project',
      parameters.toJson(),
      geometriesReader(parameters.outSR!),
      callback,
      errback,
    )
  }

  /** Makes sure that outlines don't cross themselves. */
  simplify<T extends Geometry>(
    geometries: T[],
    callback?: Callback<[T[]]>,
    errback?: Errback,
  ): CancellablePromise<T[]> {
    return this.#perform(
      'simplify',
      encodeInput(geometries),
      geometriesReader<T>(getReference(geometries)),
      callback,
      errback,
    )
  }

  /** Returns a polygon for each distance and geometry, or with `unionResults` one for each distance. */
  buffer(
    parameters: BufferParameters,
    callback?: Callback<[Polygon[]]>,
    errback?: Errback,
  ): CancellablePromise<Polygon[]> {
    const { outSpatialReference, bufferSpatialReference, geometries } = parameters
    const reference = outSpatialReference ?? bufferSpatialReference ?? getReference(geometries ?? [])
    return this.#perform(
      'buffer',
      parameters.toJson(),
      geometriesReader<Polygon>(reference),
      callback,
      errback,
    )
  }

  union(geometries: Geometry[], callback?: Callback<[Geometry]>, errback?: Errback) {
    return this.#perform(
      'union',
      encodeInput(geometries),
      geometryReader(getReference(geometries)),
      callback,
      errback,
    )
  }

  cut(
    geometries: Geometry[],
    cutter: Polyline,
    callback?: Callback<[CutResult]>,
    errback?: Errback,
  ): CancellablePromise<CutResult> {
    const content = {
      target: encodeGeometries(geometries),
      cutter: JSON.stringify(cutter.toJson()),
      sr: encodeReference(getReference(geometries)),
    }
    const read = (response: GeometriesResponse & { cutIndexes: number[] }) => ({
      cutIndexes: response.cutIndexes,
      geometries: geometriesReader(getReference(geometries))(response),
    })
    return this.#perform('cut', content, read, callback, errback)
  }

  reshape(
    geometry: Geometry,
    reshaper: Polyline,
    callback?: Callback<[Geometry]>,
    errback?: Errback,
  ): CancellablePromise<Geometry> {
    const content = {
      target: encodeGeometry(geometry),
      reshaper: JSON.stringify(reshaper.toJson()),
      sr: encodeReference(geometry.spatialReference),
    }
    return this.#perform('reshape', content, geometryReader(geometry.spatialReference), callback, errback)
  }

  /** Creates the polygons that lines enclose together with existing polygons. */
  autoComplete(
    polygons: Polygon[],
    polylines: Polyline[],
    callback?: Callback<[Polygon[]]>,
    errback?: Errback,
  ): CancellablePromise<Polygon[]> {
    const reference = getReference([...polygons, ...polylines])
    const content = {
      polygons: toJsonList(polygons),
      polylines: toJsonList(polylines),
      sr: encodeReference(reference),
    }
    return this.#perform('autoComplete', content, geometriesReader<Polygon>(reference), callback, errback)
  }

  relation(
    parameters: RelationParameters,
    callback?: Callback<[Relation[]]>,
    errback?: Errback,
  ): CancellablePromise<Relation[]> {
    const read = ({ relations }: { relations: Relation[] }) => relations
    return this.#perform('relation', parameters.toJson(), read, callback, errback)
  }

  distance(
    parameters: DistanceParameters,
    callback?: Callback<[number]>,
    errback?: Errback,
  ): CancellablePromise<number> {
    const read = ({ distance }: { distance: number }) => distance
    return this.#perform('distance', parameters.toJson(), read, callback, errback)
  }

  lengths(
    parameters: LengthsParameters,
    callback?: Callback<[{ lengths: number[] }]>,
    errback?: Errback,
  ): CancellablePromise<{ lengths: number[] }> {
    const read = (response: { lengths: number[] }) => response
    return this.#perform('lengths', parameters.toJson(), read, callback, errback)
  }

  areasAndLengths(
    parameters: AreasAndLengthsParameters,
    callback?: Callback<[{ areas: number[]; lengths: number[] }]>,
    errback?: Errback,
  ): CancellablePromise<{ areas: number[]; lengths: number[] }> {
    const read = (response: { areas: number[]; lengths: number[] }) => response
    return this.#perform('areasAndLengths', parameters.toJson(), read, callback, errback)
  }

  toGeoCoordinateString(
    parameters: ToGeoCoordinateStringParameters,
    callback?: Callback<[string[]]>,
    errback?: Errback,
  ): CancellablePromise<string[]> {
    const { sr, coordinates, ...options } = parameters
    const content = { ...options, sr: encodeReferenceOrId(sr), coordinates: JSON.stringify(coordinates) }
    const read = ({ strings }: { strings: string[] }) => strings
    return this.#perform('toGeoCoordinateString', content, read, callback, errback)
  }

  fromGeoCoordinateString(
    parameters: FromGeoCoordinateStringParameters,
    callback?: Callback<[Position[]]>,
    errback?: Errback,
  ): CancellablePromise<Position[]> {
    const { sr, strings, ...options } = parameters
    const content = { ...options, sr: encodeReferenceOrId(sr), strings: JSON.stringify(strings) }
    const read = ({ coordinates }: { coordinates: Position[] }) => coordinates
    return this.#perform('fromGeoCoordinateString', content, read, callback, errback)
  }
}

interface GeometriesResponse {
  geometries: GeometryJSON[]
}

function getReference(geometries: Geometry[]): SpatialReference {
  return geometries[0]?.spatialReference ?? new SpatialReference(4326)
}

function encodeInput(geometries: Geometry[]): { geometries: string; sr: number | string } {
  return { geometries: encodeGeometries(geometries), sr: encodeReference(getReference(geometries)) }
}

function toJsonList(geometries: Geometry[]): string {
  return JSON.stringify(geometries.map((geometry) => geometry.toJson()))
}

function encodeReferenceOrId(reference: Reference | number): number | string {
  return typeof reference === 'number' ? reference : encodeReference(reference)
}

/** Reads the geometries in a response. Services specify their coordinate system only once, or not at all. */
function geometriesReader<T extends Geometry = Geometry>(reference: Reference) {
  return ({ geometries }: GeometriesResponse): T[] =>
    geometries.map((json) => readGeometry(json, reference) as T)
}

function geometryReader(reference: Reference) {
  return ({ geometry }: { geometry: GeometryJSON }): Geometry => readGeometry(geometry, reference)
}

function readGeometry(json: GeometryJSON, reference: Reference): Geometry {
  return fromJson(json).setSpatialReference(SpatialReference.from(json.spatialReference ?? reference))
}
