/*
 * Collects the settings of a route request and converts them to the names and formats that the
 * service expects. `toJson` builds an object with every parameter and then removes those that are
 * null or undefined. Stops and barriers take a longer path: `isLocations` recognizes the supported
 * classes, and `encodeLocations` turns them into a string, a layer or nothing. The caller can pass
 * normalized geometries, which are used in place of the features' own without changing the
 * features.
 */
import type Geometry from '../geometry/Geometry'
import { _encodeGraphics } from '../graphicsUtils'
import { toPlainJson } from '../io/parameters'
import type SpatialReference from '../SpatialReference'
import type DataFile from './DataFile'
import { encodeReference } from './encoding'
import type FeatureSet from './FeatureSet'
import NATypes from './NATypes'
import type TravelMode from './TravelMode'

/** Features of a layer that is on the service. */
export interface DataLayer {
  /**
   * The literal type has to match the name that `encodeLocations` compares, since that comparison
   * decides whether a value is treated as a layer.
   */
  readonly declaredClass: 'corvane.tasks.DataLayer'
  toJson(): object
}

export type NetworkLocations = FeatureSet | DataFile | DataLayer

/** Geometries that replace those of the features, by the path of the property. */
export type NormalizedFeatures = Record<string, (Geometry | null)[] | null | undefined>

/**
 * The keys are lower case because `toJson` converts the setting to lower case before the lookup,
 * so "Complete" finds "corvaneDOTComplete".
 */
const outputTypes: Record<string, string> = {
  complete: 'corvaneDOTComplete',
  'complete-no-events': 'corvaneDOTCompleteNoEvents',
  'instructions-only': 'corvaneDOTInstructionsOnly',
  standard: 'corvaneDOTStandard',
  'summary-only': 'corvaneDOTSummaryOnly',
}

/** The parameters of a route request. Those that are null aren't sent, so the service uses its defaults. */
export default class RouteParameters {
  readonly declaredClass = 'corvane.tasks.RouteParameters'
  stops: NetworkLocations | null = null
  /**
   * Barriers can also be a plain object in the service's own format, which is sent as JSON. For
   * stops, such an object is ignored.
   */
  barriers: NetworkLocations | object | null = null
  polygonBarriers: NetworkLocations | object | null = null
  polylineBarriers: NetworkLocations | object | null = null
  /** Moves stops on closed streets to the nearest open one. */
  doNotLocateOnRestrictedElements = true

  returnDirections = false
  returnRoutes = true
  returnZ = true
  returnStops = false
  returnBarriers = false
  returnPolygonBarriers = false
  returnPolylineBarriers = false

  attributeParameterValues: object[] | null = null
  outSpatialReference: SpatialReference | null = null
  /** One of `NATypes.OutputLine`. */
  outputLines: string | null = NATypes.OutputLine.TRUE_SHAPE
  findBestSequence: boolean | null = null
  preserveFirstStop: boolean | null = null
  preserveLastStop: boolean | null = null
  useTimeWindows: boolean | null = null
  /**
   * Sent as milliseconds since 1970 in UTC, so `new Date(5)` becomes 5.
   */
  startTime: Date | null = null
  startTimeIsUTC: boolean | null = null
  /**
   * An empty list differs from null: it is sent as an empty string, while null leaves the
   * parameter out. The same holds for `restrictionAttributes`.
   */
  accumulateAttributes: string[] | null = null
  ignoreInvalidLocations: boolean | null = null
  impedanceAttribute: string | null = null
  restrictionAttributes: string[] | null = null
  /** One of `NATypes.UTurn`. */
  restrictUTurns: string | null = null
  useHierarchy: boolean | null = null
  directionsLanguage: string | null = null
  outputGeometryPrecision: number | null = null
  outputGeometryPrecisionUnits: string | null = null
  /** One of `corvane/units`. */
  directionsLengthUnits: string | null = null
  directionsTimeAttribute: string | null = null
  directionsStyleName: string | null = null
  /** A travel mode of the service, or the ID of one. */
  travelMode: TravelMode | string | null = null
  /** "complete", "complete-no-events", "instructions-only", "standard", "summary-only", or a value of the service. */
  directionsOutputType: string | null = null

  /** The parameters of a request, with the service's names. */
  toJson(normalized: NormalizedFeatures = {}): Record<string, unknown> {
    const { doNotLocateOnRestrictedElements, travelMode } = this
    // Values may be null or undefined here, as the last step removes them. The two lookups treat
    // unknown values differently: an unknown length unit is dropped, but an unknown output type is
    // sent as it was written.
    const all: Record<string, unknown> = {
      returnDirections: this.returnDirections,
      returnRoutes: this.returnRoutes,
      returnZ: this.returnZ,
      returnStops: this.returnStops,
      returnBarriers: this.returnBarriers,
      returnPolygonBarriers: this.returnPolygonBarriers,
      returnPolylineBarriers: this.returnPolylineBarriers,
      attributeParameterValues: this.attributeParameterValues && stringify(this.attributeParameterValues),
      outSR: this.outSpatialReference && encodeReference(this.outSpatialReference),
      outputLines: this.outputLines,
      findBestSequence: this.findBestSequence,
      preserveFirstStop: this.preserveFirstStop,
      preserveLastStop: this.preserveLastStop,
      useTimeWindows: this.useTimeWindows,
      startTime: this.startTime?.getTime(),
      startTimeIsUTC: this.startTimeIsUTC,
      accumulateAttributeNames: this.accumulateAttributes?.join(','),
      ignoreInvalidLocations: this.ignoreInvalidLocations,
      impedanceAttributeName: this.impedanceAttribute,
      restrictionAttributeNames: this.restrictionAttributes?.join(','),
      restrictUTurns: this.restrictUTurns,
      useHierarchy: this.useHierarchy,
      directionsLanguage: this.directionsLanguage,
      outputGeometryPrecision: this.outputGeometryPrecision,
      outputGeometryPrecisionUnits: this.outputGeometryPrecisionUnits,
      directionsLengthUnits: lookUp(NATypes.LengthUnit, this.directionsLengthUnits),
      directionsTimeAttributeName: this.directionsTimeAttribute,
      directionsStyleName: this.directionsStyleName,
      travelMode: travelMode && typeof travelMode === 'object' ? stringify(travelMode) : travelMode,
      stops: isLocations(this.stops)
        ? encodeLocations(this.stops, normalized['stops.features'], { doNotLocateOnRestrictedElements })
        : null,
      directionsOutputType:
        lookUp(outputTypes, this.directionsOutputType?.toLowerCase()) ?? this.directionsOutputType,
    }
    // The three kinds of barriers share one rule. They don't get the option about restricted
    // elements, which goes with the stops.
    for (const name of ['barriers', 'polygonBarriers', 'polylineBarriers'] as const) {
      const barriers = this[name]
      // The key has to be the one that the caller used for the normalized geometries, such as
      // "polygonBarriers.features". If it is absent, no replacements are passed.
      all[name] = isLocations(barriers)
        ? encodeLocations(barriers, normalized[`${name}.features`])
        : barriers && stringify(barriers)
    }
    // Compares with null instead of testing for truth, so that false, 0 and an empty string are
    // still sent.
    return Object.fromEntries(Object.entries(all).filter(([, value]) => value != null))
  }
}

/** Compares the names of classes, because widgets have their own versions of them. */
function isLocations(value: unknown): value is NetworkLocations {
  // The fallback to an empty object lets null and undefined through to the comparison, where they
  // match no name.
  const { declaredClass } = (value ?? {}) as { declaredClass?: string }
  return ['FeatureSet', 'DirectionsFeatureSet', 'DataFile', 'DataLayer'].some(
    (name) => declaredClass === `corvane.tasks.${name}`,
  )
}

/**
 * Gives the value of a parameter for features. A feature set without features gives null, so
 * `toJson` omits the parameter instead of sending an empty list. `options` are added to the JSON
 * of files and feature sets.
 */
function encodeLocations(
  locations: NetworkLocations,
  normalized?: (Geometry | null)[] | null,
  options?: object,
): DataLayer | string | null {
  // The layer is returned as the object itself, not as a string, and without the options.
  if (locations.declaredClass === 'corvane.tasks.DataLayer') return locations as DataLayer
  if (locations.declaredClass === 'corvane.tasks.DataFile')
    return stringify({ type: 'features', url: (locations as DataFile).url, ...options })
  // Neither of the other two classes is left at this point, so the value is a feature set.
  // `normalized` has to be in the order of these features.
  const { features } = locations as FeatureSet
  return features.length
    ? stringify({ type: 'features', features: _encodeGraphics(features, normalized), ...options })
    : null
}

/**
 * The value goes through `toPlainJson` first, so that `JSON.stringify` gets its plain form.
 */
function stringify(value: object): string {
  return JSON.stringify(toPlainJson(value))
}

/**
 * Looks at the table's own keys, so names such as "toString" that objects inherit aren't found. A
 * null, empty or unknown key gives undefined.
 */
function lookUp(table: Record<string, string>, key: string | null | undefined): string | undefined {
  return key && Object.hasOwn(table, key) ? table[key] : undefined
}
