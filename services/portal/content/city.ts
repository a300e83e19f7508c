import { labels } from '../../catalog/symbols'
import bicycleRoutes from '../../database/tables/bicycle_routes'
import comments from '../../database/tables/comments'
import parcels from '../../database/tables/parcels'
import projects from '../../database/tables/projects'
import requests from '../../database/tables/requests'
import zoning from '../../database/tables/zoning'
import {
  bookmark,
  featureLayer,
  hostedUrl,
  mapService,
  popup,
  server,
  sublayer,
  townCenter,
  type default as WebMap,
  wholeTown,
} from './WebMap'

const withAttachments = { showAttachments: true }

/** The sample town, with everything that a city keeps on maps. */
const map: WebMap = {
  id: 'demonstration',
  title: 'City Map',
  snippet: 'Citizen requests, city projects, parcels and buildings',
  tags: ['city', 'requests', 'projects', 'zoning'],
  extent: townCenter,
  layers: [
    mapService('land', 'Land and Buildings', `${server}/Planning/LandAndBuildings/MapServer`, {
      visibleLayers: [1, 4, 6, 7],
      layers: [
        sublayer(6, popup('{ADDRESS}', parcels.fields)),
        sublayer(7, popup('Zone {ZONE}', zoning.fields)),
      ],
    }),
    featureLayer('projects', 'Building Projects', `${server}/CityProjects/FeatureServer/1`, {
      layerDefinition: {
        drawingInfo: { labelingInfo: [labels('[NAME]', [60, 50, 40, 255], 9, { minScale: 12_000 })] },
      },
      popupInfo: popup('{NAME}', projects.fields, withAttachments),
    }),
    featureLayer('bicycle-routes', 'Bicycle Routes', `${server}/CityProjects/FeatureServer/0`, {
      popupInfo: popup('{NAME}', bicycleRoutes.fields, withAttachments),
    }),
    featureLayer('requests', 'Citizen Requests', `${hostedUrl}/CitizenRequests/FeatureServer/0`, {
      popupInfo: popup('{DESCRIPTION}', requests.fields, withAttachments),
    }),
  ],
  tables: [
    {
      id: 'comments',
      title: 'Comments on Requests',
      url: `${hostedUrl}/CitizenRequests/FeatureServer/1`,
      popupInfo: popup('{AUTHOR}', comments.fields),
    },
  ],
  bookmarks: [
    bookmark('Library Square', -96.7046, 40.8153, -96.7006, 40.8175),
    bookmark('Whole Town', ...wholeTown[0], ...wholeTown[1]),
    bookmark('United States', -125, 24, -66, 50),
  ],
}
export default map
