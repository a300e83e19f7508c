import type Extent from 'corvane/geometry/Extent'
import type Graphic from 'corvane/graphic'
import { graphicsExtent } from '../utils/geometry'
import LayerInfo from './LayerInfo'
import type { LayerOptions } from './records'

/** A single layer that needs no special treatment. */
export default class LayerInfoForDefault extends LayerInfo {
  /** Set while the layer is shown or hidden along with its parent. This doesn't change its own check box. */
  #isFollowingParent = false

  /** A layer without a service extends as far as its features. */
  override async getExtent(): Promise<Extent[] | null | undefined> {
    const describedExtent = await super.getExtent()
    const { graphics } = (this.layer ?? {}) as { graphics?: Graphic[] }
    const extent = describedExtent ? null : graphicsExtent(graphics ?? [])
    return extent ? this.projectExtent(extent) : describedExtent
  }

  /**
   * Layers without a saved state keep their check box, because the layer itself may be hidden along with its parent.
   */
  override applyOptions(options: LayerOptions): void {
    if (options[this.id]) super.applyOptions(options)
  }

  _resetLayerObjectVisiblityBeforeInit(): void {
    if (this._layerOption) this.layer?.setVisibility(this._layerOption.visible)
  }

  initVisible(): void {
    this._visible = !!this.layer?.visible
  }

  _setTopLayerVisible(visible: boolean): void {
    this._visible = visible
    this.setLayerVisiblefromTopLayer()
  }

  override setLayerVisiblefromTopLayer(): void {
    this.#isFollowingParent = true
    this.layer?.setVisibility(this.isShowInMap())
    this.#isFollowingParent = false
  }

  /** Widgets may also show and hide layers without using the layer model. */
  override _bindEvent(): void {
    const { layer } = this
    if (!layer) return
    this._eventHandles.push(
      layer.on('visibility-change', ({ visible }) => {
        if (this.#isFollowingParent || visible === this._visible) return
        this._visible = visible
        this.announce([this])
      }),
    )
  }
}
