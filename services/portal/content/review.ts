import greenery from '../../database/tables/greenery'
import hydrants from '../../database/tables/hydrants'
import reviewPoints from '../../database/tables/review_points'
import signs from '../../database/tables/signs'
import { featureLayer, mapService, popup, server, sublayer, type default as WebMap } from './WebMap'

const publicSpaceUrl = `${server}/PublicSpace/FeatureServer`
const reportsUrl = `${server}/DataReview/FeatureServer`
const report = popup('{origintable}: {reviewstatus}', reviewPoints.fields)

/**
 * Data that may have errors, and the errors that users have reported. The reports are turned off at first, because only
 * those who count or review them need them.
 */
const map: WebMap = {
  id: 'data-review',
  title: 'Is the Map Right?',
  snippet: 'Hydrants, signs, streets and greenery, and the errors that people have reported',
  tags: ['city', 'quality', 'review'],
  extent: [
    [-96.7106, 40.8094],
    [-96.6946, 40.8178],
  ],
  layers: [
    mapService('land', 'Streets', `${server}/Planning/LandAndBuildings/MapServer`, { visibleLayers: [4] }),
    featureLayer('greenery', 'Greenery', `${publicSpaceUrl}/4`, {
      popupInfo: popup('{KIND}', greenery.fields),
    }),
    featureLayer('signs', 'Signs', `${publicSpaceUrl}/0`, { popupInfo: popup('{SIGN}', signs.fields) }),
    mapService('hydrants', 'Hydrants', `${server}/Hydrants/MapServer`, {
      layers: [sublayer(0, popup('{HYDRANT_NO}', hydrants.fields))],
    }),
    ...['Areas', 'Lines', 'Points'].map((kind, index) =>
      featureLayer(`reported-${kind.toLowerCase()}`, `Reported ${kind}`, `${reportsUrl}/${2 - index}`, {
        popupInfo: report,
        visibility: false,
      }),
    ),
  ],
}
export default map
