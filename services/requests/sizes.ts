import type { FastifyRequest } from 'fastify'
import ServiceFault from '../ServiceFault'

/** Bytes of a request: whole towns are edited in one go, and files come in one. */
export const largestRequest = 64 * 1024 * 1024

/** Letters of a parameter: a name, a number, a reference system, a list of fields or layers. */
const usual = 8000

/** Parameters that may have more, in small letters: some clients write them so. */
const longer = new Map<string, number>([
  // Clauses may list thousands of values.
  ...of(
    1_000_000,
    'where definitionExpression layerDefs outStatistics filtersArray renderingRule renderingRules mosaicRule q description',
  ),
  // Shapes to look within, lists of records, and layers that bring their symbols.
  ...of(
    4_000_000,
    `objectIds attachmentIds geometry searchExtent feature dynamicLayers layer classificationDef addresses stops barriers
    polylineBarriers polygonBarriers`,
  ),
  // What is to be edited or worked on.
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
    /** Parameters of this address that are as large as a request may be. */
    large?: string[]
  }
}

/** Fails for a parameter that is longer than its purpose needs, whatever would read it. */
export function checkSize(name: string, length: number, { routeOptions }: FastifyRequest) {
  const known = name.toLowerCase()
  const isLarge = routeOptions.config?.large?.some((each) => each.toLowerCase() === known)
  const most = isLarge ? largestRequest : (longer.get(known) ?? usual)
  if (length <= most && name.length <= usual) return
  const letters = most.toLocaleString('en')
  throw new ServiceFault(413, `The parameter "${name.slice(0, 60)}" can have up to ${letters} characters.`)
}
