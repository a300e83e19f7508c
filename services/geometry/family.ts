import { DatabaseError } from '../database/Database'
import { type Family, operation, parametersOf } from '../Family'
import servicePage from '../layers/servicePage'
import ServiceFault from '../ServiceFault'
import autoComplete from './autoComplete'
import buffer from './buffer'
import { fromGeoCoordinateString, toGeoCoordinateString } from './coordinateStrings'
import cut from './cut'
import { densify, generalize } from './density'
import labelPoints from './labelPoints'
import { areasAndLengths, distance, lengths } from './measures'
import type { Operation } from './Operation'
import offset from './offset'
import { convexHull, difference, intersect, union } from './overlay'
import project from './project'
import relation from './relation'
import reshape from './reshape'
import simplify from './simplify'
import trimExtend from './trimExtend'

const address = '/server/rest/services/Utilities/Geometry/GeometryServer'

const operations: Record<string, Operation> = {
  areasAndLengths,
  autoComplete,
  buffer,
  convexHull,
  cut,
  densify,
  difference,
  distance,
  fromGeoCoordinateString,
  generalize,
  intersect,
  labelPoints,
  lengths,
  offset,
  project,
  relation,
  reshape,
  simplify,
  toGeoCoordinateString,
  trimExtend,
  union,
}

/** The geometry service: computes with geometries that the caller sends along. */
const family: Family = (server, { database }) => {
  const description = { currentVersion: 10.51, serviceDescription: 'Computes with geometries.' }
  operation(server, address, () => description, servicePage)
  for (const [name, compute] of Object.entries(operations)) {
    operation(server, `${address}/${name}`, async (request) => {
      try {
        return await compute(database, parametersOf(request))
      } catch (error) {
        if (!(error instanceof DatabaseError)) throw error
        // The database refuses geometries that it can't compute with; the caller sent them.
        throw new ServiceFault(400, `The operation "${name}" can't be done with these geometries.`, [
          error.message,
        ])
      }
    })
  }
}
export default family
