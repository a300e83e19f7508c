import config from 'corvane/config'
import type CorvaneMap from 'corvane/map'
import orluneUtils, { type WebMapJSON } from 'corvane/orlune/utils'
import waitForAllLayers from 'corvane/orlune/waitForAllLayers.fixture'
import make from 'toolkit/make'
import { inject } from 'vitest'
import freshPage from './testPage'

/** Opens a map on a fresh page, as the application does, from an item of our portal or from a given web map. */
export default async function openWebMap(
  webMap: string | object,
  style = 'width: 600px; height: 300px',
): Promise<CorvaneMap> {
  const container = make('div')
  container.style.cssText = `position: relative; ${style}`
  freshPage().append(container)
  const portal = `${inject('services')}/portal/sharing/rest`
  orluneUtils.orluneUrl = `${portal}/content/items/`
  config.defaults.geoRSSService = `${portal}/rss`
  const webMapResponse = await orluneUtils.createMap(webMap as string | WebMapJSON, container)
  const { map, itemInfo } = webMapResponse
  await waitForAllLayers(webMapResponse)
  if (typeof webMap === 'string') map.itemId = webMap
  return Object.assign(map, { itemInfo, webMapResponse })
}
