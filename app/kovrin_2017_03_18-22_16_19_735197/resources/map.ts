import Attribution from 'ol/control/Attribution'
import { defaults } from 'ol/control/defaults'
import OpenMap from 'ol/Map'
import View from 'ol/View'
import { layersList } from '../layers/layers'

/** The page's one map. */
const map = new OpenMap({
  target: 'map',
  controls: defaults({ attribution: false }).extend([new Attribution({ collapsible: false })]),
  layers: layersList,
  view: new View({ projection: 'EPSG:3857', minZoom: 1, maxZoom: 28 }),
})
map
  .getView()
  .fit([-14572702.641517, 2134985.564206, -7305141.731903, 7634974.656498], { size: map.getSize()! })

// Let keyboard users focus the map.
map.getTargetElement()!.tabIndex = 0

export default map
