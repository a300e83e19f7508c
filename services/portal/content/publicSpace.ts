import closures from '../../database/tables/closures'
import furniture from '../../database/tables/furniture'
import greenery from '../../database/tables/greenery'
import lamps from '../../database/tables/lamps'
import requests from '../../database/tables/requests'
import signs from '../../database/tables/signs'
import { featureLayer, hosted, mapService, popup, server, sublayer, type default as WebMap } from './WebMap'

const space = `${server}/PublicSpace`
const onlySelected = { mode: 2 }
const withPictures = { showAttachments: true }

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
    mapService('lamps-and-greenery', 'Lamps and Greenery', `${space}/MapServer`, {
      visibleLayers: [2, 4],
      layers: [
        sublayer(2, popup('{LAMP_NO}', lamps.fields, withPictures)),
        sublayer(4, popup('{KIND}', greenery.fields)),
      ],
    }),
    featureLayer('greenery', 'Greenery', `${space}/FeatureServer/4`, {
      popupInfo: popup('{KIND}', greenery.fields),
      ...onlySelected,
    }),
    featureLayer('closures', 'Closures', `${space}/FeatureServer/3`, {
      popupInfo: popup('{REASON}', closures.fields),
    }),
    featureLayer('lamps', 'Street Lamps', `${space}/FeatureServer/2`, {
      popupInfo: popup('{LAMP_NO}', lamps.fields, withPictures),
      ...onlySelected,
    }),
    featureLayer('furniture', 'Street Furniture', `${space}/FeatureServer/1`, {
      popupInfo: popup('{KIND}', furniture.fields, withPictures),
    }),
    featureLayer('signs', 'Signs', `${space}/FeatureServer/0`, { popupInfo: popup('{SIGN}', signs.fields) }),
    featureLayer('requests', 'Citizen Requests', `${hosted}/OwnRequests/FeatureServer/0`, {
      popupInfo: popup('{DESCRIPTION}', requests.fields, withPictures),
    }),
  ],
}
export default map
