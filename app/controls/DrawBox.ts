import OrluneTiledMapServiceLayer from 'corvane/layers/OrluneTiledMapServiceLayer'
import CorvaneMap from 'corvane/map'
import DrawBox from 'kesto/controls/DrawBox'
import type { Section } from '../controls'

export default ((show) => {
  const box = new DrawBox({ types: ['point', 'polyline', 'polygon', 'text'], showClear: true })
  show('all tools', box, { width: 600 })
  const mapNode = show('the map for the tools', document.createElement('div'), { width: 600, height: 400 })
  mapNode.style.blockSize = '100%'
  const map = new CorvaneMap(mapNode, { center: [10, 50], zoom: 5 })
  map.addLayer(new OrluneTiledMapServiceLayer(`${location.origin}/server/rest/services/Light/MapServer`))
  box.setMap(map)
  show('in a panel', new DrawBox({ map, showClear: true, keepOneGraphic: true }), { width: 260 })
  show(
    'only some tools',
    new DrawBox({ map, geoTypes: ['EXTENT', 'POLYGON'], deactivateAfterDrawing: false }),
  )
}) satisfies Section
