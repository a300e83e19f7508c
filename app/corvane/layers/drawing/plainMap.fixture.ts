import EngineLayer from 'ol/layer/Layer'
import Extent from '../../geometry/Extent'
import CorvaneMap, { type MapOptions } from '../../map'
import SpatialReference from '../../SpatialReference'
import Layer from '../layer'

/** An empty basemap that only gives the map its coordinate system. */
class EmptyBasemap extends Layer {
  readonly declaredClass = 'test.EmptyBasemap'
  readonly engineLayer = new EngineLayer({ render: () => document.createElement('div') })

  constructor(wkid: number) {
    super(null)
    this.spatialReference = new SpatialReference(wkid)
    this.initialExtent = this.fullExtent = new Extent(-1e6, -1e6, 1e6, 1e6, wkid)
    this.finishLoad()
  }
}

/** A white map without tiles, services or animation. */
export function plainMap(width: number, height: number, options: MapOptions = {}, wkid = 102100): CorvaneMap {
  const container = document.createElement('div')
  container.style.cssText = `width: ${width}px; height: ${height}px; background: white`
  document.body.append(container)
  const map = new CorvaneMap(container, { slider: false, ...options })
  map.addLayer(new EmptyBasemap(wkid))
  return map
}

export async function waitUntilDrawn({ engineMap }: CorvaneMap): Promise<void> {
  await new Promise((resolve) => {
    engineMap.once('rendercomplete', resolve)
    engineMap.render()
  })
}
