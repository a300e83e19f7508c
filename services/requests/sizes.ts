import type { FastifyRequest } from 'fastify'
import ServiceFault from '../ServiceFault'

/** The maximum size of a request in bytes. Edits can contain a whole town, and files are sent in one piece. */
export const maxRequestSize = 64 * 1024 * 1024

/** The default limit in characters: enough for a name, a number, a coordinate system, or a list of fields or layers. */
const defaultLimit = 8000

/** Parameters with higher limits, in lower case, because some clients write them that way. */
const limits = new Map<string, number>([
  // Clauses can list thousands of values.
  ...limitsFor(
    1_000_000,
    'where definitionExpression layerDefs outStatistics filtersArray renderingRule renderingRules mosaicRule q description',
  ),
  // Search areas, lists of records, and layers with their symbols.
  ...limitsFor(
    4_000_000,
    `objectIds attachmentIds geometry searchExtent feature dynamicLayers layer classificationDef addresses stops barriers
    polylineBarriers polygonBarriers`,
  ),
  // Data to edit or process.
  ...limitsFor(
    maxRequestSize,
    `adds updates deletes stamps geometries geometries1 geometries2 geometry1 geometry2 polygons polylines target cutter reshaper
    trimExtendTo coordinates strings`,
  ),
])

function limitsFor(limit: number, names: string): [string, number][] {
  return names.split(/\s+/).map((name) => [name.toLowerCase(), limit])
}

declare module 'fastify' {
  interface FastifyContextConfig {
    /** Parameters of this route that can be as large as a whole request. */
    largeParameters?: string[]
  }
}

/** Throws if a parameter is longer than its purpose requires, no matter which operation reads it. */
export function checkParameterLength(name: string, length: number, { routeOptions }: FastifyRequest) {
  const lowerName = name.toLowerCase()
  const isLarge = routeOptions.config?.largeParameters?.some((each) => each.toLowerCase() === lowerName)
  const limit = isLarge ? maxRequestSize : (limits.get(lowerName) ?? defaultLimit)
  if (length <= limit && name.length <= defaultLimit) return
  const limitText = limit.toLocaleString('en')
  throw new ServiceFault(413, `The parameter "${name.slice(0, 60)}" can have up to ${limitText} characters.`)
}
