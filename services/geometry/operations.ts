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

const operations = {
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
} satisfies Record<string, Operation>
export type OperationName = keyof typeof operations
export default operations
