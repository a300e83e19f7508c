import { geodesicBuffer } from '../geometryEngine'
import { fromJson } from '../jsonUtils'

self.onmessage = ({ data: { place, distance, unit } }) =>
  self.postMessage(geodesicBuffer(fromJson(place)!, distance, unit)?.toJson() ?? null)
