import { labels, marker } from '../../catalog/symbols'
import cities from '../../database/tables/cities'
import counties from '../../database/tables/counties'
import { featureLayer, popup, server, type default as WebMap } from './WebMap'

const townSymbol = marker([255, 200, 90, 255], 5, [60, 30, 10, 255], 0.75)
const heatmap = {
  type: 'heatmap',
  blurRadius: 8,
  colorStops: [
    { ratio: 0, color: [90, 40, 160, 0] },
    { ratio: 0.03, color: [90, 40, 160, 150] },
    { ratio: 0.15, color: [220, 60, 110, 210] },
    { ratio: 0.45, color: [255, 160, 70, 235] },
    { ratio: 1, color: [255, 250, 200, 250] },
  ],
}

/** Population without class breaks: as a heat map and as dots. */
const map: WebMap = {
  id: 'heat-and-dots',
  title: 'Heat Map and Dots',
  snippet:
    'A heat map of towns that changes to points with their population as you zoom in, and county population as dots',
  tags: ['united states', 'population', 'cities', 'counties', 'heat map'],
  extent: [
    [-124.8, 25],
    [-66.9, 49.1],
  ],
  baseMap: 'dark-base-map',
  layers: [
    featureLayer('people', 'Population of Towns', `${server}/UnitedStates/FeatureServer/1`, {
      visibility: false,
      layerDefinition: {
        drawingInfo: {
          renderer: {
            type: 'dotDensity',
            dotValue: 20_000,
            dotSize: 2,
            fields: [{ name: 'TOWN_POPULATION', color: [110, 220, 200, 255] }],
            outline: { type: 'corvaneSLS', style: 'corvaneSLSSolid', color: [140, 150, 170, 50], width: 0.4 },
            legendOptions: { valueUnit: 'people' },
          },
        },
      },
      popupInfo: popup('{NAME}, {STATE_NAME}', counties.fields),
    }),
    featureLayer('towns', 'Towns', `${server}/World/FeatureServer/0`, {
      layerDefinition: {
        definitionExpression: "COUNTRY = 'US' AND POPULATION > 10000",
        drawingInfo: {
          renderer: {
            type: 'scaleDependent',
            rendererInfos: [
              { minScale: 0, maxScale: 3_000_000, renderer: heatmap },
              {
                minScale: 3_000_000,
                maxScale: 0,
                renderer: { type: 'simple', symbol: townSymbol, label: 'Town' },
              },
            ],
          },
          labelingInfo: [
            // The basemap already shows their names.
            labels('[POPULATION]', [255, 225, 170, 255], 9.5, {
              placement: 'corvaneServerPointLabelPlacementBelowCenter',
              minScale: 3_000_000,
              halo: [30, 25, 40, 230],
            }),
          ],
        },
      },
      popupInfo: popup('{NAME}', cities.fields),
    }),
  ],
}
export default map
