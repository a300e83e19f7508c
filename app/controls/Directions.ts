import Directions from 'corvane/controls/Directions'
import OrluneDynamicMapServiceLayer from 'corvane/layers/OrluneDynamicMapServiceLayer'
import OrluneTiledMapServiceLayer from 'corvane/layers/OrluneTiledMapServiceLayer'
import CorvaneMap from 'corvane/map'
import make from 'toolkit/make'
import type { Section } from '../controls'

const server = `${location.origin}/server/rest/services`

export default ((show) => {
  const frame = make('div')
  frame.style.cssText =
    'position: relative; display: flex; flex-wrap: wrap; gap: 16px; align-items: flex-start'
  const mapNode = make('div')
  mapNode.style.cssText = 'position: relative; flex: 1 1 300px; block-size: 560px'
  const panel = make('div')
  panel.style.cssText = 'flex: 0 1 328px; min-inline-size: 0'
  const container = make('div')
  panel.append(container)
  frame.append(panel, mapNode)
  show('in the sample town', frame, { width: 1100 })

  const map = new CorvaneMap(mapNode, { center: [-96.7026, 40.8136], zoom: 15 })
  map.addLayer(new OrluneTiledMapServiceLayer(`${server}/Ground/MapServer`))
  map.addLayer(new OrluneDynamicMapServiceLayer(`${server}/Planning/LandAndBuildings/MapServer`))
  const directions = new Directions({ map, mapClickActive: true, showClearButton: true }, container)
  directions.on('map-click-active', ({ mapClickActive }) => map.setInfoWindowOnClick(!mapClickActive))
  map.setInfoWindowOnClick(false)
  directions.startup()
}) satisfies Section
