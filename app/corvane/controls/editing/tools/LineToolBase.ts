import type Handle from 'toolkit/Handle'
import type Polyline from '../../../geometry/Polyline'
import type FeatureLayer from '../../../layers/FeatureLayer'
import showNoticeWhile from '../../../map/showNoticeWhile'
import jsapi from '../../../nls/jsapi'
import ToggleToolBase from './ToggleToolBase'

/** A tool that changes features by a line drawn across them. */
export default abstract class LineToolBase extends ToggleToolBase {
  #drawEndListener: Handle | null = null

  override activate(layer?: FeatureLayer | null): void {
    this.#drawEndListener?.remove()
    const drawEndListener = this.settings.drawToolbar.on(
      'draw-end',
      ({ geometry }) => void this.#handleLine(geometry as Polyline, drawEndListener),
    )
    this.#drawEndListener = drawEndListener
    super.activate(layer)
  }

  override deactivate(): void {
    super.deactivate()
    this.#drawEndListener?.remove()
    this.#drawEndListener = null
  }

  /** Returns whether there is something to save. If not, the user can draw another line. */
  protected abstract applyLine(line: Polyline): Promise<boolean>

  async #handleLine(line: Polyline, drawEndListener: Handle): Promise<void> {
    const { drawToolbar, map } = this.settings
    const time = performance.now()
    // Don't let the user draw another line while this one is being applied.
    drawToolbar.deactivate()
    const isSaved = await showNoticeWhile(map, jsapi.widgets.editor.saving.NLS_working, this.applyLine(line))
    if (!isSaved && drawEndListener === this.#drawEndListener) drawToolbar.activate(this._drawType!, {}, time)
  }
}
