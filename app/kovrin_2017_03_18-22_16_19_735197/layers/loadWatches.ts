import showNotice from '../notices'
import settings from '../settings'
import { getWatches0Json } from './layers'

/** In this version, longitude comes first. If a server needs other parameters, its URL contains them. */
const defaultParameters = {
  service: 'WFS',
  version: '1.0.0',
  request: 'GetFeature',
  typename: 'watch_warn_adv:WatchesWarnings',
  srsname: 'EPSG:4326',
  outputFormat: 'application/json',
}

/** Loads the warnings, and reports if that fails, because a map without warnings would look like good weather. */
export default async function loadWatches(): Promise<void> {
  showNotice('warnings', 'Loading warnings …')
  try {
    const url = new URL(settings.warnings)
    for (const [name, value] of Object.entries(defaultParameters))
      if (!url.searchParams.has(name)) url.searchParams.set(name, value)
    const response = await fetch(url, { signal: AbortSignal.timeout(60_000) })
    if (!response.ok) throw new Error(`${url} returned status ${response.status}.`)
    const collection = await response.json()
    if (collection?.type !== 'FeatureCollection') throw new Error(`${url} returned an unexpected response.`)
    getWatches0Json(collection)
    showNotice('warnings')
  } catch (error) {
    console.error(error)
    showNotice('warnings', 'The warnings could not be loaded.', loadWatches)
  }
}
