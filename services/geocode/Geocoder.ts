import Thread from '../thread/Thread'
import type Gazetteer from './Gazetteer'
import type { LocatorName } from './locators'

type Operation = 'search' | 'reverseGeocode' | 'placeOf'

/** Runs the gazetteers in a separate thread, because reading all names takes a few seconds. */
export default class Geocoder extends Thread {
  constructor() {
    super('geocoder', new URL('./gazetteers.ts', import.meta.url))
  }

  run<Name extends Operation>(
    locator: LocatorName,
    operation: Name,
    ...parameters: Parameters<Gazetteer[Name]>
  ): Promise<ReturnType<Gazetteer[Name]>> {
    return this.call([locator, operation], parameters)
  }
}
