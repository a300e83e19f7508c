import isSameShape from '../../../geometry/isSameShape'
import moveNextTo from '../../../geometry/moveNextTo'
import type Polyline from '../../../geometry/Polyline'
import type Graphic from '../../../graphic'
import { substitute } from '../../../lang'
import showMapNotice from '../../../map/showMapNotice'
import jsapi from '../../../nls/jsapi'
import offerRetry from '../../../unsaved/offerRetry'
import { layerOf } from '../flows/Reshaping'
import removeDuplicates from '../selection/removeDuplicates'
import findReshapableLayers from './findReshapableLayers'
import LineToolBase from './LineToolBase'
import type { ToolOptions } from './ToolBase'

const texts = jsapi.widgets.editor.saving

/** Reshapes a feature to follow a drawn line, if the line crosses only that feature. */
export default class Reshape extends LineToolBase {
  readonly declaredClass = 'corvane.controls.editing.tools.Reshape'

  constructor(options: ToolOptions) {
    super({
      id: 'btnFeatureReshape',
      _enabledIcon: 'toolbarIcon reshapeIcon',
      _drawType: 'polyline',
      _label: 'NLS_reshapeLbl',
      ...options,
    })
  }

  protected override async applyLine(line: Polyline): Promise<boolean> {
    const { settings } = this
    const { _selectionHelper: helper } = settings.editor
    const found = removeDuplicates(
      await helper.selectFeatures(findReshapableLayers(settings), { geometry: line }),
    )
    if (found.length === 1) return this.#reshape(found[0]!, line)
    if (!helper.failedLayers.length) showMapNotice(settings.map, texts.NLS_noReshape)
    return false
  }

  async #reshape(feature: Graphic, line: Polyline): Promise<boolean> {
    const { editor, geometryService, map } = this.settings
    const finish = () => {
      editor._clearSelection(false)
      this.options.onFinished?.()
    }
    try {
      if (!geometryService) throw new Error(texts.NLS_noService)
      const shape = await geometryService.reshape(moveNextTo(feature.geometry!, line), line)
      if (!shape.getExtent() || isSameShape(shape, feature.geometry)) {
        showMapNotice(map, texts.NLS_noReshape)
        finish()
        return false
      }
      feature.setGeometry(shape)
      this.options.onApplyEdits?.([{ layer: layerOf(feature), updates: [feature] }], finish)
      return true
    } catch (error) {
      const text = substitute({ reason: (error as Error).message }, texts.NLS_notReshaped)
      offerRetry(map, text, [line], () => void this.#reshape(feature, line))
      return false
    }
  }
}
