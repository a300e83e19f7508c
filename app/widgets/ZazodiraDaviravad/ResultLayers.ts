import FeatureLayer from 'corvane/layers/FeatureLayer'
import type CorvaneMap from 'corvane/map'
import type UniqueValueRenderer from 'corvane/renderers/UniqueValueRenderer'
import { addressBelow } from 'corvane/urlUtils'

const ids = ['reviewerPointLayer', 'reviewerLineLayer', 'reviewerPolygonLayer']

/** The reports themselves on the map: points above lines above areas. */
export default class ResultLayers {
  #layers: FeatureLayer[] = []

  constructor(
    private map: CorvaneMap,
    private serviceUrl: string,
  ) {}

  /** Reads them anew, so that what was reported since is there, too. */
  show(renderers: UniqueValueRenderer[], definitionExpression: string): void {
    this.remove()
    this.#layers = ids.map((id, index) => {
      const url = addressBelow(this.serviceUrl, index)
      const mode = FeatureLayer.MODE_ONDEMAND
      const layer = new FeatureLayer(url, { id, mode, outFields: ['*'], definitionExpression })
      layer.setRenderer(renderers[index]!)
      return layer
    })
    for (const layer of this.#layers.toReversed()) this.map.addLayer(layer)
  }

  remove(): void {
    for (const layer of this.#layers) this.map.removeLayer(layer)
    this.#layers = []
  }
}
