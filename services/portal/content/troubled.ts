import { home } from '../Items'
import { featureLayer, mapService, server, type default as WebMap } from './WebMap'

const troubled = (what: string, path: string) => `${home}/switch/${what}${server.slice(home.length)}/${path}`

/** Each layer fails in its own way, and the others must not suffer from it. */
const map: WebMap = {
  id: 'troubled-layers',
  title: 'Layers in Trouble',
  snippet: 'What a map does when its services answer late, wrongly or not at all',
  tags: ['failures', 'tests'],
  extent: [
    [-25, 30],
    [45, 70],
  ],
  layers: [
    mapService('sound', 'Answers as it should', `${server}/World/MapServer`, {
      opacity: 0.5,
      visibleLayers: [2],
    }),
    featureLayer('late', 'Answers after three seconds', troubled('late:3000', 'World/FeatureServer/1')),
    featureLayer('refused', 'Answers with an error', troubled('error:400', 'World/FeatureServer/1')),
    featureLayer('unavailable', 'Server unavailable', troubled('status:503', 'World/FeatureServer/1')),
    featureLayer('page', 'Answers with a web page', troubled('html', 'World/FeatureServer/1')),
    mapService('cut', 'Answers break off', troubled('cut', 'World/MapServer')),
    mapService('missing', 'Service that is gone', `${server}/Gone/MapServer`),
    mapService('half', 'One layer has lost its data', `${server}/Surveys/MapServer`),
    featureLayer('silent', 'Never answers', troubled('never', 'World/FeatureServer/1')),
  ],
}
export default map
