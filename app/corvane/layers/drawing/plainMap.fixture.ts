import EngineLayer from 'ol/layer/Layer'
import Extent from '../../geometry/Extent'
import CorvaneMap, { type MapOptions } from '../../map'
import SpatialReference from '../../SpatialReference'
import Layer from '../layer'

/** An empty basemap that only gives the map its coordinate system. */
class Ground extends Layer {
  readonly declaredClass = 'test.EmptyBasemap'
  readonly engineLayer = new EngineLayer({ render: () => document.createElement('div') })

  constructor(reference: number) {
    super(null)
    this.spatialReference = new SpatialReference(reference)
    this.initialExtent = this.fullExtent = new Extent(-1e6, -1e6, 1e6, 1e6, reference)
    this.finishLoad()
  }
}

/** A white map without tiles, services or animation. */
export function plainMap(
  width: number,
  height: number,
  options: MapOptions = {},
  reference = 102100,
): CorvaneMap {
  const box = document.createElement('div')
  box.style.cssText = `width: ${width}px; height: ${height}px; background: white`
  document.body.append(box)
  const map = new CorvaneMap(box, { slider: false, ...options })
  map.addLayer(new Ground(reference))
  return map
}

/** Waits until the map has drawn all changes. */
export async function drawn({ engineMap }: CorvaneMap): Promise<void> {
  await new Promise((resolve) => {
    engineMap.once('rendercomplete', resolve)
    engineMap.render()
  })
}
