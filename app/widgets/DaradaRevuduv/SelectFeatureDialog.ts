import Extent from 'corvane/geometry/Extent'
import type Point from 'corvane/geometry/Point'
import Graphic from 'corvane/graphic'
import FeatureLayer from 'corvane/layers/FeatureLayer'
import OrluneDynamicMapServiceLayer from 'corvane/layers/OrluneDynamicMapServiceLayer'
import IdentifyParameters from 'corvane/tasks/IdentifyParameters'
import IdentifyTask from 'corvane/tasks/IdentifyTask'
import DrawBox from 'kesto/controls/DrawBox'
import withTimeout from 'toolkit/withTimeout'
import type { ReportLayer } from './ReportConfig'
import ReportDialog, { anchorOf, type DialogOptions } from './ReportDialog'
import { pointSymbol, symbolOf } from './symbols'

const template = `
<div>
  <label>\${nls.chooseALayer}: <select class="kesto-input" data-attach-point="selectLayer"><option></option></select></label>
  <p hidden data-attach-point="clickAFeatureNode">\${nls.clickAFeature}</p>
  <p class="vqs-loading-features" role="status" hidden data-attach-point="loadingFeaturesNode">\${nls.loadingFeatures}</p>
  <p role="status" hidden data-attach-point="sendingNode">\${nls.sending}</p>
</div>`

/** Milliseconds to wait for a service to return the features at a location. */
const timeout = 20_000
/** The tolerance in pixels around a click. Fingers are less accurate. */
const [mouseTolerance, touchTolerance] = [3, 12]
const featureLayerTolerance = 10

/** Reports an error in a feature that the user selects on the map. */
export default class SelectFeatureDialog extends ReportDialog {
  protected tab = { title: this.options.nls.select, event: 'select-feature' as const }
  /** Takes the map's clicks, as long as no other tool does. */
  #drawBox: DrawBox
  #searchController: AbortController | null = null

  constructor(options: DialogOptions) {
    super(options, template, 'vqs-widget-selectFeature')
    const { map } = options
    this.#drawBox = this.own(
      new DrawBox({
        map,
        geoTypes: ['POINT'],
        pointSymbol,
        keepOneGraphic: true,
        deactivateAfterDrawing: false,
      }),
    )
    this.#drawBox.on('draw-end', ({ geometry }) => this.#handleClick(geometry as Point))
    const toolbar = this.#drawBox.drawToolBar!
    toolbar.on(
      'active-change',
      ({ isReceivingClicks }) => (this.attached('clickAFeatureNode').hidden = !isReceivingClicks),
    )
    this.listen(this.domNode, 'click', () => toolbar.resume())
  }

  get selectionToolbar() {
    return this.#drawBox.drawToolBar
  }

  override activate(time?: number): void {
    if (this.mapLayers.length) this.#drawBox.activate('POINT', time)
  }

  override deactivate(): void {
    this.#cancelSearch()
    this.#drawBox.deactivate()
  }

  #cancelSearch(): void {
    this.#searchController?.abort()
    this.#searchController = null
    this.attached('loadingFeaturesNode').hidden = true
    this.#drawBox.clear()
  }

  protected override showLayer(layer: ReportLayer | undefined): void {
    if (layer) this.activate()
    else this.deactivate()
  }

  async #handleClick(point: Point): Promise<void> {
    const { layer } = this
    const { nls } = this.options
    if (!layer || this.#searchController) return
    const time = performance.now()
    const controller = new AbortController()
    const { signal } = controller
    this.#searchController = controller
    this.attached('loadingFeaturesNode').hidden = false
    try {
      const found = await withTimeout(timeout, this.#findFeatures(point, layer))
      if (signal.aborted) return
      const [feature] = found.filter(({ geometry }) => geometry?.getExtent())
      if (!feature) this.emit('message', nls.noFeatureSelected, '')
      else if (found.length > 1) this.emit('message', nls.manyFeaturesSelected, '')
      else await this.#reportFeature(feature, signal, time)
    } catch (error) {
      if (!signal.aborted) this.emit('error', nls.errorIdentify, error as Error)
    } finally {
      if (this.#searchController === controller) this.#cancelSearch()
    }
  }

  async #reportFeature({ geometry, attributes }: Graphic, signal: AbortSignal, time: number): Promise<void> {
    const feature = new Graphic(geometry, symbolOf(geometry!), attributes)
    await this.options.map.centerAt(anchorOf(geometry!))
    if (signal.aborted) return
    this.deactivate()
    this.openForm(feature, time)
  }

  /** The features at a point. For a map service, returns only the topmost one. */
  async #findFeatures(point: Point, { url }: ReportLayer): Promise<Graphic[]> {
    const { map } = this.options
    const [layer] = this.mapLayers
    const featureLayers = this.mapLayers.filter((mapLayer) => mapLayer instanceof FeatureLayer)
    if (featureLayers.length) {
      const tolerance = featureLayerTolerance * map.getResolution()
      const { x, y, spatialReference } = point
      const geometry = new Extent(
        x - tolerance,
        y - tolerance,
        x + tolerance,
        y + tolerance,
        spatialReference,
      )
      const query = { geometry, outFields: ['*'], returnGeometry: true }
      const responses = await Promise.all(
        featureLayers.map((featureLayer) => featureLayer.queryFeatures(query)),
      )
      return responses.flatMap(({ features }) => features)
    }
    // Leave out what is hidden on the map.
    const service = layer instanceof OrluneDynamicMapServiceLayer ? layer : null
    const layerIds = service?.visibleLayers.filter((sublayer) => sublayer >= 0) ?? null
    // An empty list would mean all sublayers.
    if (service?.loaded && !layerIds?.length) return []
    const parameters = Object.assign(new IdentifyParameters(), {
      returnGeometry: true,
      width: map.width,
      height: map.height,
      geometry: point,
      mapExtent: map.extent,
      spatialReference: map.spatialReference,
      tolerance: matchMedia('(pointer: coarse)').matches ? touchTolerance : mouseTolerance,
      layerIds,
      layerDefinitions: service?.layerDefinitions,
    })
    const results = await new IdentifyTask(url ?? layer?.url ?? '').execute(parameters)
    return results.slice(0, 1).flatMap(({ feature }) => feature ?? [])
  }
}
