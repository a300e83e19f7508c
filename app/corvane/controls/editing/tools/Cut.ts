import moveNextTo from '../../../geometry/moveNextTo'
import type Polyline from '../../../geometry/Polyline'
import Graphic from '../../../graphic'
import { substitute } from '../../../lang'
import type FeatureLayer from '../../../layers/FeatureLayer'
import showMapNotice from '../../../map/showMapNotice'
import jsapi from '../../../nls/jsapi'
import offerRetry from '../../../unsaved/offerRetry'
import { copyOf } from '../history/Change'
import type LayerEdit from '../saving/LayerEdit'
import removeDuplicates from '../selection/removeDuplicates'
import findReshapableLayers from './findReshapableLayers'
import LineToolBase from './LineToolBase'
import type { ToolOptions } from './ToolBase'

const texts = jsapi.widgets.editor.saving

/** Cuts the lines and areas that a drawn line crosses. */
export default class Cut extends LineToolBase {
  readonly declaredClass = 'corvane.controls.editing.tools.Cut'

  constructor(options: ToolOptions) {
    super({
      id: 'btnFeatureCut',
      _enabledIcon: 'toolbarIcon cutIcon',
      _drawType: 'polyline',
      _label: 'NLS_cutLbl',
      ...options,
    })
  }

  /** Cuts features in some layers, by default in all. If nothing was cut, the user can draw another line. */
  protected override async applyLine(
    line: Polyline,
    layers = findReshapableLayers(this.settings),
  ): Promise<boolean> {
    const { editor, map } = this.settings
    const found = removeDuplicates(await editor._selectionHelper.selectFeatures(layers, { geometry: line }))
    const failedLayers: FeatureLayer[] = []
    let reason = ''
    const edits = await Promise.all(
      layers.map(async (layer) => {
        const features = found.filter((feature) => feature.getLayer() === (layer as unknown))
        try {
          return features.length ? await this.#cutFeatures(layer, features, line) : []
        } catch (error) {
          reason = (error as Error).message
          failedLayers.push(layer)
          return []
        }
      }),
    )
    if (failedLayers.length) {
      const layerNames = failedLayers.map(({ name }) => name).join(', ')
      offerRetry(
        map,
        substitute({ layer: layerNames, reason }, texts.NLS_notCut),
        [line],
        () => void this.applyLine(line, failedLayers),
      )
    }
    const cuts = edits.flat()
    if (cuts.length) this.options.onApplyEdits?.(cuts, () => this.options.onFinished?.())
    else if (!failedLayers.length && !editor._selectionHelper.failedLayers.length)
      showMapNotice(map, texts.NLS_notCrossed)
    return cuts.length > 0
  }

  /** The feature keeps the first piece. The others become new features with the same values. */
  async #cutFeatures(layer: FeatureLayer, features: Graphic[], line: Polyline): Promise<LayerEdit[]> {
    const { geometryService } = this.settings
    if (!geometryService) throw new Error(texts.NLS_noService)
    const shapes = features.map(({ geometry }) => moveNextTo(geometry!, line))
    const { cutIndexes, geometries } = await geometryService.cut(shapes, line)
    const adds: Graphic[] = []
    const updates: Graphic[] = []
    const preUpdates: Graphic[] = []
    cutIndexes.forEach((featureIndex, index) => {
      const feature = features[featureIndex]!
      const shape = geometries[index]!
      if (featureIndex === cutIndexes[index - 1]) {
        const attributes = { ...structuredClone(feature.attributes), [layer.objectIdField]: null }
        adds.push(new Graphic(shape, null, attributes))
        return
      }
      preUpdates.push(copyOf(feature))
      updates.push(feature.setGeometry(shape))
    })
    return updates.length ? [{ layer, adds, updates, preUpdates }] : []
  }
}
