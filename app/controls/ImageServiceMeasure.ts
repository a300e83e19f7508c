import ImageServiceMeasure from 'corvane/controls/ImageServiceMeasure'
import Extent from 'corvane/geometry/Extent'
import OrluneImageServiceLayer from 'corvane/layers/OrluneImageServiceLayer'
import whenLoaded from 'corvane/layers/whenLoaded'
import CorvaneMap from 'corvane/map'
import type { Section } from '../controls'

export default ((show) => {
  const mapNode = show('the map for the tools', document.createElement('div'), { width: 600, height: 400 })
  mapNode.style.blockSize = '100%'
  const map = new CorvaneMap(mapNode, { extent: new Extent(-10765100, 4984700, -10764500, 4985100, 102100) })
  const layer = new OrluneImageServiceLayer(
    `${location.origin}/server/rest/services/AerialPictures/ImageServer`,
  )
  map.addLayer(layer)
  const containers = (['toolbar', 'dropDown'] as const).map(
    (layout) => [layout, show(layout, document.createElement('div'), { width: 360 })] as const,
  )
  const fill = () => {
    for (const [layout, container] of containers)
      container.append(new ImageServiceMeasure({ map, layer, layout, linearUnit: 'corvaneMeters' }).domNode)
  }
  // The layer only supports measuring after it has loaded its service.
  void whenLoaded(layer).then(fill, fill)
  show('no layer', new ImageServiceMeasure({ map }), { width: 360 })
}) satisfies Section
