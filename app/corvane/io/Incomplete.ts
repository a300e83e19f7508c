import jsapi from '../nls/jsapi'
import ServiceError from './ServiceError'

/** What ends a reading where not all can be had; what came until then is sound. */
export default class Incomplete extends ServiceError {
  constructor() {
    super(jsapi.layers.partOfResult)
  }
}
