import FeatureLayer from 'corvane/layers/FeatureLayer'
import type CorvaneMap from 'corvane/map'
import type UniqueValueRenderer from 'corvane/renderers/UniqueValueRenderer'
import { appendPath } from 'corvane/urlUtils'

const ids = ['reviewerPointLayer', 'reviewerLineLayer', 'reviewerPolygonLayer']

/** Shows the reports on the map: points on top, then lines, then areas. */
export default class ResultLayers {
  #layers: FeatureLayer[] = []

  constructor(
    private map: CorvaneMap,
    private serviceUrl: string,
    /** Called with whether reports are missing on the map. The layers try again by themselves. */
    private onIncompleteChange: (isIncomplete: boolean) => void,
  ) {}

  /** Reloads the reports, to include new ones. */
  show(renderers: UniqueValueRenderer[], definitionExpression: string): void {
    this.remove()
    this.#layers = ids.map((id, index) => {
      const url = appendPath(this.serviceUrl, index)
      const mode = FeatureLayer.MODE_ONDEMAND
      const layer = new FeatureLayer(url, { id, mode, outFields: ['*'], definitionExpression })
      layer.setRenderer(renderers[index]!)
      const update = () =>
        this.onIncompleteChange(this.#layers.some(({ drawingError, loadError }) => drawingError || loadError))
      for (const type of ['drawing-error-change', 'error'] as const) layer.on(type, update)
      return layer
    })
    for (const layer of this.#layers.toReversed()) this.map.addLayer(layer)
  }

  remove(): void {
    for (const layer of this.#layers) this.map.removeLayer(layer)
    this.#layers = []
    this.onIncompleteChange(false)
  }
}
