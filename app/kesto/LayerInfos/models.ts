import type CorvaneMap from 'corvane/map'
import type LayerInfos from './LayerInfos'

/** The model goes with its map; a late answer for a map that is gone replaces nobody's. */
const models = new WeakMap<CorvaneMap, Promise<LayerInfos>>()

export default models
