import type { FastifyRequest } from 'fastify'
import ServiceFault from '../ServiceFault'

/** The maximum size of a request in bytes. Edits can contain a whole town, and files are sent in one piece. */
export const largestRequest = 64 * 1024 * 1024

/** The default limit in characters: enough for a name, a number, a coordinate system, or a list of fields or layers. */
const usual = 8000

/** Parameters with higher limits, in lower case, because some clients write them that way. */
const longer = new Map<string, number>([
  // Clauses can list thousands of values.
  ...of(
    1_000_000,
    'where definitionExpression layerDefs outStatistics filtersArray renderingRule renderingRules mosaicRule q description',
  ),
  // Search areas, lists of records, and layers with their symbols.
  ...of(
    4_000_000,
    `objectIds attachmentIds geometry searchExtent feature dynamicLayers layer classificationDef addresses stops barriers
    polylineBarriers polygonBarriers`,
  ),
  // Data to edit or process.
  ...of(
    largestRequest,
    `adds updates deletes stamps geometries geometries1 geometries2 geometry1 geometry2 polygons polylines target cutter reshaper
    trimExtendTo coordinates strings`,
  ),
])

function of(most: number, names: string): [string, number][] {
  return names.split(/\s+/).map((name) => [name.toLowerCase(), most])
}

declare module 'fastify' {
  interface FastifyContextConfig {
    /** Parameters of this route that can be as large as a whole request. */
    large?: string[]
  }
}

/** Throws if a parameter is longer than its purpose requires, no matter which operation reads it. */
export function checkSize(name: string, length: number, { routeOptions }: FastifyRequest) {
  const known = name.toLowerCase()
  const isLarge = routeOptions.config?.large?.some((each) => each.toLowerCase() === known)
  const most = isLarge ? largestRequest : (longer.get(known) ?? usual)
  if (length <= most && name.length <= usual) return
  const letters = most.toLocaleString('en')
  throw new ServiceFault(413, `The parameter "${name.slice(0, 60)}" can have up to ${letters} characters.`)
}
