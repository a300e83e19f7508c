import type Layer from 'corvane/layers/layer'
import type StreamLayer from 'corvane/layers/StreamLayer'

export default function isStreamLayer(layer: Layer | null | undefined): layer is StreamLayer {
  return layer?.declaredClass === 'corvane.layers.StreamLayer'
}
