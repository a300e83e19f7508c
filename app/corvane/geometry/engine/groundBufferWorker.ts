import { geodesicBuffer } from '../geometryEngine'
import { fromJson } from '../jsonUtils'
import { load } from '../projection'

self.onmessage = ({ data: { geometry: json, distance, unit } }) => {
  const geometry = fromJson(json)!
  const sendResult = () => self.postMessage(geodesicBuffer(geometry, distance, unit)?.toJson() ?? null)
  // Report failures as uncaught errors, which the page receives through `worker.onerror`.
  load(geometry.spatialReference).then(sendResult).catch(reportError)
}
