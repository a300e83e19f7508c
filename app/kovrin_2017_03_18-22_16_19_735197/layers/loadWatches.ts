import tell from '../notices'
import settings from '../settings'
import { getWatches0Json } from './layers'

/** In this version, longitude comes first. If a server needs other parameters, its URL contains them. */
const request = {
  service: 'WFS',
  version: '1.0.0',
  request: 'GetFeature',
  typename: 'watch_warn_adv:WatchesWarnings',
  srsname: 'EPSG:4326',
  outputFormat: 'application/json',
}

/** Loads the warnings, and reports if that fails, because a map without warnings would look like good weather. */
export default async function loadWatches(): Promise<void> {
  tell('warnings', 'Loading warnings …')
  try {
    const url = new URL(settings.warnings)
    for (const [name, value] of Object.entries(request))
      if (!url.searchParams.has(name)) url.searchParams.set(name, value)
    const answer = await fetch(url, { signal: AbortSignal.timeout(60_000) })
    if (!answer.ok) throw new Error(`${url} returned status ${answer.status}.`)
    const found = await answer.json()
    if (found?.type !== 'FeatureCollection') throw new Error(`${url} returned an unexpected response.`)
    getWatches0Json(found)
    tell('warnings')
  } catch (error) {
    console.error(error)
    tell('warnings', 'The warnings could not be loaded.', loadWatches)
  }
}
