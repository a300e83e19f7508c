import Extent from '../../geometry/Extent'
import type Point from '../../geometry/Point'
import { isInScale } from '../../geometry/scaleUtils'
import type Graphic from '../../graphic'
import { appendPath } from '../../urlUtils'
import FeatureLayer from '../FeatureLayer'
import type Layer from '../layer'
import type { InfoTemplates } from '../OrluneDynamicMapServiceLayer'
import whenLoaded from '../whenLoaded'

interface Service extends Layer {
  layerInfos: { id: number; subLayerIds: number[] | null; minScale: number; maxScale: number }[]
  infoTemplates?: InfoTemplates | null
}

/** The sublayers of each service as separate layers, which know their fields, domains, and relationships. */
const sublayers = new WeakMap<Service, Map<string, FeatureLayer>>()

/** Pixels around a click: lines and points are hard to hit. */
const tolerance = 5

/** Queries the features at a point in all visible sublayers that have a pop-up. */
export default function querySublayers(
  service: Service,
  { x, y, spatialReference }: Point,
  isVisible: (id: number) => boolean = () => true,
): Promise<Graphic[]>[] | null {
  const map = service.getMap()
  const templates = service.infoTemplates
  if (!map || !templates) return null
  const scale = map.getScale()
  const distance = tolerance * map.getResolution()
  const geometry = new Extent(x - distance, y - distance, x + distance, y + distance, spatialReference)
  return service.layerInfos
    .filter(({ id, subLayerIds }) => !subLayerIds && templates[id]?.infoTemplate && isVisible(id))
    .filter((info) => isInScale(scale, info))
    .map(async ({ id }) => {
      const { infoTemplate, layerUrl } = templates[id]!
      const layer = getSublayer(service, id, layerUrl)
      const query = { geometry, timeExtent: layer._time, returnGeometry: true }
      const [{ features }] = await Promise.all([
        layer.queryFeatures({ ...query, outSpatialReference: spatialReference }),
        // Without the sublayer's description, features still have their values.
        whenLoaded(layer).catch(() => undefined),
      ])
      for (const feature of features) {
        feature._layer = layer as unknown as Graphic['_layer']
        feature.setInfoTemplate(infoTemplate)
      }
      return features
    })
}

/** A sublayer as a separate layer, with only those features that the service draws. */
export function getSublayer(service: Service, id: number, layerUrl?: string | null): FeatureLayer {
  const layers = sublayers.get(service) ?? new Map<string, FeatureLayer>()
  sublayers.set(service, layers)
  const url = layerUrl ?? appendPath(service.url!, id)
  let layer = layers.get(url)
  if (!layer || layer.loadError) {
    const drawnBy = { service, id }
    layer = new FeatureLayer(url, { id: `${service.id}_${id}`, mode: FeatureLayer.MODE_SELECTION, drawnBy })
    layers.set(url, layer)
  }
  return layer
}
