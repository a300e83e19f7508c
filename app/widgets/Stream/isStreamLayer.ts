import type StreamLayer from 'corvane/layers/StreamLayer'
import { isOf } from 'kesto/utils/copying'

const isStreamLayer = isOf<StreamLayer>('corvane.layers.StreamLayer')
export default isStreamLayer
