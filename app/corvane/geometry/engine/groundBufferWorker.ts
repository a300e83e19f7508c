import { geodesicBuffer } from '../geometryEngine'
import { fromJson } from '../jsonUtils'
import { load } from '../projection'

self.onmessage = ({ data: { place: json, distance, unit } }) => {
  const place = fromJson(json)!
  const answer = () => self.postMessage(geodesicBuffer(place, distance, unit)?.toJson() ?? null)
  // Report failures as uncaught errors, which the page receives through `worker.onerror`.
  load(place.spatialReference).then(answer).catch(reportError)
}
