import type Extent from 'corvane/geometry/Extent'
import type Graphic from 'corvane/graphic'
import { graphicsExtent } from '../utils/geometry'
import LayerInfo from './LayerInfo'
import type { LayerOptions } from './records'

/** Any single layer that needs nothing of its own. */
export default class LayerInfoForDefault extends LayerInfo {
  /** While it follows its parent, a change of the layer isn't one of its own. */
  #isFollowing = false

  /** What the page holds itself reaches as far as its features do. */
  override async getExtent(): Promise<Extent[] | null | undefined> {
    const described = await super.getExtent()
    const { graphics } = (this.layer ?? {}) as { graphics?: Graphic[] }
    const extent = described ? null : graphicsExtent(graphics ?? [])
    return extent ? this.toMapReference(extent) : described
  }

  /** What wasn't saved keeps its box: a layer that is hidden with its parent doesn't tell it. */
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
    this.#isFollowing = true
    this.layer?.setVisibility(this.isShowInMap())
    this.#isFollowing = false
  }

  /** Widgets also switch layers without asking the model. */
  override _bindEvent(): void {
    const { layer } = this
    if (!layer) return
    this._eventHandles.push(
      layer.on('visibility-change', ({ visible }) => {
        if (this.#isFollowing || visible === this._visible) return
        this._visible = visible
        this.announce([this])
      }),
    )
  }
}
