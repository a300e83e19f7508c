import Extent from 'corvane/geometry/Extent'
import type { ExtentJSON } from 'corvane/geometry/Geometry'
import type Layer from 'corvane/layers/layer'
import goTo from 'corvane/map/goTo'
import request from 'corvane/request'
import BaseResultRenderer, { type RendererArguments } from '../BaseResultRenderer'

interface PictureAnswer {
  value?: { mapImage?: { extent?: ExtentJSON } }
}

const template = `
<div>
  <span>\${nls.drawnOnMap}</span>
  <button type="button" class="tool clear" aria-label="\${nls.clear}" hidden data-attach-point="clearNode"></button>
</div>`

/** A result that the service draws, as a layer of the map. */
export default class ResultImageLayerRenderer extends BaseResultRenderer {
  #layer: Layer | null = null
  #life = this.own(new AbortController())

  constructor(given: RendererArguments & { layer?: Layer | null }) {
    super(given, { template, baseClass: 'kesto-gp-renderer-draw-feature' })
    const { layer } = given
    if (!layer) return
    const clearNode = this.attached('clearNode')
    clearNode.hidden = false
    this.listen(clearNode, 'click', () => this.clear())
    this.#layer = layer
    this.map.addLayer(layer, this.#findIndex())
    this.own({ remove: () => this.#removeLayer() })
    this.#goThere(layer).catch((error) => this.#life.signal.aborted || console.error(error))
  }

  clear(): void {
    const { infoWindow } = this.map
    if (infoWindow.isShowing) infoWindow.hide()
    this.#removeLayer()
    this.attached('clearNode').hidden = true
  }

  /** Right below the nearest result that comes before this one; without any, on top. */
  #findIndex(): number | undefined {
    const { map, config, param, widgetUID } = this
    const { outputParams = [] } = config
    return outputParams
      .slice(0, outputParams.indexOf(param))
      .reverse()
      .map(({ name }) => map.layerIds.indexOf(widgetUID + name))
      .find((index) => index >= 0)
  }

  async #goThere(layer: Layer): Promise<void> {
    const { map } = this
    const { signal } = this.#life
    if (!layer.fullExtent) {
      const content = { f: 'json', imageSR: map.spatialReference.wkid }
      const answer = await request<PictureAnswer>({ url: layer.url!, content, signal })
      const { extent } = answer.value?.mapImage ?? {}
      layer.fullExtent = extent ? new Extent(extent) : null
    }
    if (layer.fullExtent) await goTo(map, layer.fullExtent)
  }

  #removeLayer(): void {
    this.#life.abort()
    if (this.#layer) this.map.removeLayer(this.#layer)
    this.#layer = null
  }
}
