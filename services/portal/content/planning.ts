import buildings from '../../database/tables/buildings'
import collisions from '../../database/tables/collisions'
import inspections from '../../database/tables/inspections'
import parcels from '../../database/tables/parcels'
import roadworks from '../../database/tables/roadworks'
import streets from '../../database/tables/streets'
import trees from '../../database/tables/trees'
import zoning from '../../database/tables/zoning'
import { mapService, popup, server, sublayer, townCenter, type default as WebMap } from './WebMap'

const land = `${server}/Planning/LandAndBuildings/MapServer`

/** Map services with group layers, and a table that is related to one of their layers. */
const map: WebMap = {
  id: 'planning',
  title: 'Planning and Traffic',
  snippet: 'Buildings with their inspections, streets, trees, zoning and a year of traffic',
  tags: ['planning', 'buildings', 'traffic', 'time'],
  extent: townCenter,
  groups: ['planning'],
  layers: [
    mapService('land', 'Land and Buildings', land, {
      layers: [
        sublayer(1, popup('{ADDRESS}', buildings.fields)),
        sublayer(3, popup('{SPECIES}', trees.fields)),
        sublayer(4, popup('{NAME}', streets.fields)),
        sublayer(6, popup('{ADDRESS}', parcels.fields)),
        sublayer(7, popup('Zone {ZONE}', zoning.fields), { showLegend: false }),
      ],
    }),
    mapService('traffic', 'Traffic in 2025', `${server}/Transportation/Traffic/MapServer`, {
      layers: [
        sublayer(0, popup('Collision: {SEVERITY}', collisions.fields)),
        sublayer(1, popup('{STREET}', roadworks.fields)),
      ],
    }),
  ],
  tables: [
    {
      id: 'inspections',
      title: 'Inspections',
      url: `${land}/8`,
      popupInfo: popup('{KIND}', inspections.fields),
    },
  ],
  // One step is a month. At noon UTC, nearly all time zones have the same date.
  timeSlider: {
    startTime: Date.UTC(2025, 0, 1, 12),
    endTime: Date.UTC(2026, 0, 1, 12),
    thumbCount: 2,
    timeStopInterval: { interval: 1, units: 'corvaneTimeUnitsMonths' },
    thumbMovingRate: 1500,
  },
}
export default map
