import type BaseLayer from 'ol/layer/Base'
import type Graphic from '../graphic'
import Layer, { type LayerEvents } from './layer'

export default class GraphicsLayer<Events extends LayerEvents = LayerEvents> extends Layer<Events> {
  readonly declaredClass: string = 'corvane.layers.GraphicsLayer'
  override readonly isGraphicsLayer = true
  declare readonly engineLayer: BaseLayer
  graphics: Graphic[] = []
}
