import baseMaps from './baseMaps'
import type WebMap from './WebMap'
import { mercator } from './WebMap'

/** The data of a web map's item. */
export default function webMapOf(
  map: Omit<WebMap, 'id' | 'title' | 'snippet' | 'tags' | 'extent' | 'access' | 'groups'>,
) {
  const { baseMap = baseMaps[0].id, layers, tables, bookmarks = [], spatialReference = mercator } = map
  const selected = baseMaps.find(({ id }) => id === baseMap)
  return {
    operationalLayers: layers,
    baseMap: selected ? { title: selected.title, baseMapLayers: selected.baseMapLayers } : baseMap,
    ...(tables && { tables }),
    bookmarks,
    ...(map.timeSlider && { widgets: { timeSlider: { properties: map.timeSlider } } }),
    ...((map.search || map.routing) && {
      applicationProperties: {
        viewing: {
          ...(map.search && { search: { enabled: true, ...map.search } }),
          ...(map.routing && { routing: { enabled: true } }),
        },
      },
    }),
    spatialReference,
    version: '2.10',
  }
}
