import { geodesicBuffer } from '../geometryEngine'
import { fromJson } from '../jsonUtils'
import { load } from '../projection'

self.onmessage = ({ data: { place: json, distance, unit } }) => {
  const place = fromJson(json)!
  const answer = () => self.postMessage(geodesicBuffer(place, distance, unit)?.toJson() ?? null)
  // Whoever waits hears of it as of any error.
  load(place.spatialReference).then(answer).catch(reportError)
}
