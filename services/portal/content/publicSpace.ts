import closures from '../../database/tables/closures'
import furniture from '../../database/tables/furniture'
import greenery from '../../database/tables/greenery'
import lamps from '../../database/tables/lamps'
import requests from '../../database/tables/requests'
import signs from '../../database/tables/signs'
import {
  featureLayer,
  hostedUrl,
  mapService,
  popup,
  server,
  sublayer,
  type default as WebMap,
} from './WebMap'

const publicSpaceUrl = `${server}/PublicSpace`
const onlySelected = { mode: 2 }
const withAttachments = { showAttachments: true }

/**
 * Layers for editing. The server draws lamps and greenery, and the page only those that are selected. Citizen requests
 * can only be changed by the users who reported them.
 */
const map: WebMap = {
  id: 'public-space',
  title: 'Streets and Parks',
  snippet: 'Signs, benches, lamps, closures and flower beds, kept up to date by maintenance crews',
  tags: ['city', 'editing', 'streets', 'parks'],
  extent: [
    [-96.7106, 40.8094],
    [-96.6946, 40.8178],
  ],
  baseMap: 'streets-base-map',
  layers: [
    mapService('lamps-and-greenery', 'Lamps and Greenery', `${publicSpaceUrl}/MapServer`, {
      visibleLayers: [2, 4],
      layers: [
        sublayer(2, popup('{LAMP_NO}', lamps.fields, withAttachments)),
        sublayer(4, popup('{KIND}', greenery.fields)),
      ],
    }),
    featureLayer('greenery', 'Greenery', `${publicSpaceUrl}/FeatureServer/4`, {
      popupInfo: popup('{KIND}', greenery.fields),
      ...onlySelected,
    }),
    featureLayer('closures', 'Closures', `${publicSpaceUrl}/FeatureServer/3`, {
      popupInfo: popup('{REASON}', closures.fields),
    }),
    featureLayer('lamps', 'Street Lamps', `${publicSpaceUrl}/FeatureServer/2`, {
      popupInfo: popup('{LAMP_NO}', lamps.fields, withAttachments),
      ...onlySelected,
    }),
    featureLayer('furniture', 'Street Furniture', `${publicSpaceUrl}/FeatureServer/1`, {
      popupInfo: popup('{KIND}', furniture.fields, withAttachments),
    }),
    featureLayer('signs', 'Signs', `${publicSpaceUrl}/FeatureServer/0`, {
      popupInfo: popup('{SIGN}', signs.fields),
    }),
    featureLayer('requests', 'Citizen Requests', `${hostedUrl}/OwnRequests/FeatureServer/0`, {
      popupInfo: popup('{DESCRIPTION}', requests.fields, withAttachments),
    }),
  ],
}
export default map
