import Extent from 'corvane/geometry/Extent'
import type { ExtentJSON } from 'corvane/geometry/Geometry'
import type Layer from 'corvane/layers/layer'
import request from 'corvane/request'
import { loadingTexts } from 'toolkit/Loading'
import BaseResultRenderer, { type RendererArguments } from '../BaseResultRenderer'
import goToResults from './goToResults'

interface MapImageResponse {
  value?: { mapImage?: { extent?: ExtentJSON } }
}

const template = `
<div>
  <span role="status" data-attach-point="labelNode">\${nls.drawnOnMap}</span>
  <button type="button" class="kesto-btn kesto-btn-vacation" hidden data-attach-point="retryNode">\${tryAgain}</button>
  <button type="button" class="tool clear" aria-label="\${nls.clear}" hidden data-attach-point="clearNode"></button>
</div>`

/** Shows a result that the service draws, as a layer of the map. */
export default class ResultImageLayerRenderer extends BaseResultRenderer {
  #layer: Layer | null = null
  #controller = this.own(new AbortController())

  constructor(args: RendererArguments & { layer?: Layer | null }) {
    const { tryAgain } = loadingTexts
    super(args, { template, baseClass: 'kesto-gp-renderer-draw-feature', texts: { tryAgain } })
    const { layer } = args
    if (!layer) return
    const clearNode = this.attached('clearNode')
    clearNode.hidden = false
    this.listen(clearNode, 'click', () => this.clear())
    this.#layer = layer
    this.own(layer.on('update-end', ({ error }) => this.#showStatus(error)))
    this.listen(this.attached('retryNode'), 'click', () => {
      layer.refresh()
      void this.#zoomToResult(layer)
    })
    this.map.addLayer(layer, this.#findIndex())
    this.own({ remove: () => this.#removeLayer() })
    if (!args.keepsView) void this.#zoomToResult(layer)
  }

  clear(): void {
    const { infoWindow } = this.map
    if (infoWindow.isShowing) infoWindow.hide()
    this.#removeLayer()
    this.#showStatus()
    this.attached('clearNode').hidden = true
  }

  /** Shows whether the image has loaded. This can differ each time the map moves. */
  #showStatus(error?: Error): void {
    const label = this.attached('labelNode')
    const text = error?.message ?? this.nls.drawnOnMap
    if (label.textContent !== text) label.textContent = text
    label.classList.toggle('kesto-state-error-text', !!error)
    this.attached('retryNode').hidden = !error
  }

  /** The index directly below the nearest preceding result. If there is none, the layer goes on top. */
  #findIndex(): number | undefined {
    const { map, config, param, widgetUID } = this
    const { outputParams = [] } = config
    return outputParams
      .slice(0, outputParams.indexOf(param))
      .reverse()
      .map(({ name }) => map.layerIds.indexOf(widgetUID + name))
      .find((index) => index >= 0)
  }

  async #zoomToResult(layer: Layer): Promise<void> {
    const { map } = this
    const { signal } = this.#controller
    try {
      if (!layer.fullExtent) {
        const content = { f: 'json', imageSR: map.spatialReference.wkid }
        const response = await request<MapImageResponse>({ url: layer.url!, content, signal })
        const { extent } = response.value?.mapImage ?? {}
        layer.fullExtent = extent ? new Extent(extent) : null
      }
      if (layer.fullExtent) await goToResults(this, layer.fullExtent)
    } catch (error) {
      if (!signal.aborted) console.error(error)
    }
  }

  #removeLayer(): void {
    this.#controller.abort()
    if (this.#layer) this.map.removeLayer(this.#layer)
    this.#layer = null
  }
}
