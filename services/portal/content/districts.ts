import budgets from '../../database/tables/budgets'
import districts from '../../database/tables/districts'
import meetings from '../../database/tables/meetings'
import votes from '../../database/tables/votes'
import { mapService, popup, server, sublayer, type default as WebMap, wholeTown } from './WebMap'

const service = `${server}/Districts/MapServer`

/** Areas with related tables. */
const map: WebMap = {
  id: 'districts',
  title: 'Districts',
  snippet:
    'The districts of the town, with their budgets, election results and council members’ meeting places',
  tags: ['city', 'districts', 'budget', 'elections'],
  extent: wholeTown,
  layers: [
    mapService('land', 'Streets', `${server}/Planning/LandAndBuildings/MapServer`, { visibleLayers: [4] }),
    mapService('districts', 'Districts', service, {
      layers: [
        sublayer(0, popup('{NAME}', districts.fields)),
        sublayer(3, popup('{MEMBER}', meetings.fields, { showAttachments: true })),
      ],
    }),
  ],
  tables: [
    {
      id: 'budgets',
      title: 'Budgets',
      url: `${service}/1`,
      popupInfo: popup('{YEAR}', budgets.fields),
    },
    { id: 'votes', title: 'Votes', url: `${service}/2`, popupInfo: popup('{LIST}', votes.fields) },
  ],
  routing: true,
  search: {
    hintText: 'Find a district',
    layers: [{ id: 'districts', subLayer: 0, field: { name: 'NAME', exactMatch: false } }],
  },
}
export default map
