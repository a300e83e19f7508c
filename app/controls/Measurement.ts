import Measurement from 'corvane/controls/Measurement'
import Point from 'corvane/geometry/Point'
import Polygon from 'corvane/geometry/Polygon'
import Polyline from 'corvane/geometry/Polyline'
import OrluneTiledMapServiceLayer from 'corvane/layers/OrluneTiledMapServiceLayer'
import CorvaneMap from 'corvane/map'
import type { Section } from '../controls'

export default ((show) => {
  const mapNode = show('the map for the tools', document.createElement('div'), { width: 600, height: 400 })
  mapNode.style.blockSize = '100%'
  const map = new CorvaneMap(mapNode, { center: [10, 50], zoom: 4 })
  map.addLayer(new OrluneTiledMapServiceLayer(`${location.origin}/server/rest/services/Light/MapServer`))

  const corners = [
    [2, 49],
    [13, 52],
    [12, 42],
  ]
  const spatialReference = { wkid: 4326 }
  const area = new Polygon({ rings: [[...corners, corners[0]!]], spatialReference })
  const line = new Polyline({ paths: [corners], spatialReference })
  show('no tool', new Measurement({ map }), { width: 328 })
  for (const [caption, geometry] of Object.entries({
    area,
    distance: line,
    location: new Point(9, 48, 4326),
  })) {
    const control = show(caption, new Measurement({ map, geometry }), { width: 328 })
    control.startup()
  }
}) satisfies Section
