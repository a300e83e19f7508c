import { placeholderOrigin } from '../Items'
import { featureLayer, mapService, server, type default as WebMap } from './WebMap'

const failingUrl = (failure: string, path: string) =>
  `${placeholderOrigin}/switch/${failure}${server.slice(placeholderOrigin.length)}/${path}`

/** Each layer fails in its own way, and the others have to work anyway. */
const map: WebMap = {
  id: 'troubled-layers',
  title: 'Layers with Problems',
  snippet: 'How a map behaves when its services respond late, incorrectly or not at all',
  tags: ['failures', 'tests'],
  extent: [
    [-25, 30],
    [45, 70],
  ],
  layers: [
    mapService('sound', 'Responds normally', `${server}/World/MapServer`, {
      opacity: 0.5,
      visibleLayers: [2],
    }),
    featureLayer('late', 'Responds after three seconds', failingUrl('late:3000', 'World/FeatureServer/1')),
    featureLayer('refused', 'Responds with an error', failingUrl('error:400', 'World/FeatureServer/1')),
    featureLayer('unavailable', 'Server unavailable', failingUrl('status:503', 'World/FeatureServer/1')),
    featureLayer('page', 'Responds with a web page', failingUrl('html', 'World/FeatureServer/1')),
    mapService('cut', 'Responses are cut off', failingUrl('cut', 'World/MapServer')),
    mapService('missing', 'Service no longer exists', `${server}/Gone/MapServer`),
    mapService('half', 'One layer has lost its data', `${server}/Surveys/MapServer`),
    featureLayer('silent', 'Never responds', failingUrl('never', 'World/FeatureServer/1')),
  ],
}
export default map
