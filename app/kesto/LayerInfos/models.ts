import type CorvaneMap from 'corvane/map'
import type LayerInfos from './LayerInfos'

/** The layer model of each map. A late response for a destroyed map can't replace another map's model. */
const models = new WeakMap<CorvaneMap, Promise<LayerInfos>>()

export default models
