import OrluneTiledMapServiceLayer from 'corvane/layers/OrluneTiledMapServiceLayer'
import StreamLayer from 'corvane/layers/StreamLayer'
import CorvaneMap from 'corvane/map'
import { basemapUrl } from './records'

const map = new CorvaneMap('map', { center: [-96.7026, 40.8136], zoom: 14 })
map.addLayer(new OrluneTiledMapServiceLayer(basemapUrl))
const layer = new StreamLayer('/server/rest/services/Cars/StreamServer')
layer.on('load', () => map.addLayer(layer))

/** For the script that measures the page. */
const live = { receivedCount: 0 }
layer.on('message', ({ graphics }) => {
  live.receivedCount += graphics.length
})
Object.assign(window, { live })
