import { geodesicBuffer } from '../geometryEngine'
import { fromJson } from '../jsonUtils'
import { load } from '../projection'

self.onmessage = ({ data: { place: json, distance, unit } }) => {
  const place = fromJson(json)!
  const answer = () => self.postMessage(geodesicBuffer(place, distance, unit)?.toJson() ?? null)
  // Report failures like any other error, so that the page's `onerror` listener is called.
  load(place.spatialReference).then(answer).catch(reportError)
}
