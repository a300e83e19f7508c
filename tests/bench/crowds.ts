import FeatureLayer from 'corvane/layers/FeatureLayer'
import OrluneTiledMapServiceLayer from 'corvane/layers/OrluneTiledMapServiceLayer'
import CorvaneMap from 'corvane/map'
import { basemapUrl, citiesUrl, initialView } from './records'

// Shows all features of a service, read and drawn as in the application: `?show=cities` or `?show=parcels`.
const datasets = {
  cities: { url: citiesUrl, view: { center: [10, 30] as [number, number], zoom: 3 } },
  parcels: {
    url: '/server/rest/services/Planning/LandAndBuildings/MapServer/6',
    view: { center: [-96.68, 40.81] as [number, number], zoom: 14 },
  },
}
const { searchParams } = new URL(location.href)
const { url, view } = datasets[searchParams.get('show') === 'parcels' ? 'parcels' : 'cities']

const map = new CorvaneMap('map', searchParams.has('at') ? initialView : view)
map.addLayer(new OrluneTiledMapServiceLayer(basemapUrl))
const layer = new FeatureLayer(url)
layer.on('load', () => layer.setMinScale(0))
map.addLayer(layer)

/** For the script that measures the page. */
const crowd = { map, layer, isReady: false }
layer.once('update-end', () => {
  crowd.isReady = true
})
Object.assign(window, { crowd })
