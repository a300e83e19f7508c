import besideOf from '../../../geometry/besideOf'
import type Polyline from '../../../geometry/Polyline'
import Graphic from '../../../graphic'
import { substitute } from '../../../lang'
import type FeatureLayer from '../../../layers/FeatureLayer'
import showMapNotice from '../../../map/showMapNotice'
import jsapi from '../../../nls/jsapi'
import offerRetry from '../../../unsaved/offerRetry'
import { copyOf } from '../history/Change'
import type LayerEdit from '../saving/LayerEdit'
import eachOnce from '../selection/eachOnce'
import LineToolBase from './LineToolBase'
import shapeLayers from './shapeLayers'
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
  protected override async take(line: Polyline, layers = shapeLayers(this.settings)): Promise<boolean> {
    const { editor, map } = this.settings
    const found = eachOnce(await editor._selectionHelper.selectFeatures(layers, { geometry: line }))
    const failed: FeatureLayer[] = []
    let reason = ''
    const edits = await Promise.all(
      layers.map(async (layer) => {
        const features = found.filter((feature) => feature.getLayer() === (layer as unknown))
        try {
          return features.length ? await this.#piecesOf(layer, features, line) : []
        } catch (error) {
          reason = (error as Error).message
          failed.push(layer)
          return []
        }
      }),
    )
    if (failed.length) {
      const layer = failed.map(({ name }) => name).join(', ')
      offerRetry(
        map,
        substitute({ layer, reason }, texts.NLS_notCut),
        [line],
        () => void this.take(line, failed),
      )
    }
    const cuts = edits.flat()
    if (cuts.length) this.options.onApplyEdits?.(cuts, () => this.options.onFinished?.())
    else if (!failed.length && !editor._selectionHelper.silent.length)
      showMapNotice(map, texts.NLS_notCrossed)
    return cuts.length > 0
  }

  /** The feature keeps the first piece. The others become new features with the same values. */
  async #piecesOf(layer: FeatureLayer, features: Graphic[], line: Polyline): Promise<LayerEdit[]> {
    const { geometryService } = this.settings
    if (!geometryService) throw new Error(texts.NLS_noService)
    const shapes = features.map(({ geometry }) => besideOf(geometry!, line))
    const { cutIndexes, geometries } = await geometryService.cut(shapes, line)
    const adds: Graphic[] = []
    const updates: Graphic[] = []
    const preUpdates: Graphic[] = []
    cutIndexes.forEach((place, index) => {
      const feature = features[place]!
      const shape = geometries[index]!
      if (place === cutIndexes[index - 1]) {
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
