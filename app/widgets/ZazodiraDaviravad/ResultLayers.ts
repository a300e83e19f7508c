import FeatureLayer from 'corvane/layers/FeatureLayer'
import type CorvaneMap from 'corvane/map'
import type UniqueValueRenderer from 'corvane/renderers/UniqueValueRenderer'
import { appendPath } from 'corvane/urlUtils'

const ids = ['reviewerPointLayer', 'reviewerLineLayer', 'reviewerPolygonLayer']

/** The reports themselves on the map: points above lines above areas. */
export default class ResultLayers {
  #layers: FeatureLayer[] = []

  constructor(
    private map: CorvaneMap,
    private serviceUrl: string,
    /** Hears whether reports are missing on the map; what can't be drawn is tried again by itself. */
    private tell: (isIncomplete: boolean) => void,
  ) {}

  /** Reads them anew, so that what was reported since is there, too. */
  show(renderers: UniqueValueRenderer[], definitionExpression: string): void {
    this.remove()
    this.#layers = ids.map((id, index) => {
      const url = appendPath(this.serviceUrl, index)
      const mode = FeatureLayer.MODE_ONDEMAND
      const layer = new FeatureLayer(url, { id, mode, outFields: ['*'], definitionExpression })
      layer.setRenderer(renderers[index]!)
      const tell = () =>
        this.tell(this.#layers.some(({ drawingError, loadError }) => drawingError || loadError))
      for (const type of ['drawing-error-change', 'error'] as const) layer.on(type, tell)
      return layer
    })
    for (const layer of this.#layers.toReversed()) this.map.addLayer(layer)
  }

  remove(): void {
    for (const layer of this.#layers) this.map.removeLayer(layer)
    this.#layers = []
    this.tell(false)
  }
}
