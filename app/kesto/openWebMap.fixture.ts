import config from 'corvane/config'
import type CorvaneMap from 'corvane/map'
import orluneUtils, { type WebMapJSON } from 'corvane/orlune/utils'
import type { WebMapResponse } from 'corvane/orlune/webMap/createMap'
import make from 'toolkit/make'
import { inject, vi } from 'vitest'
import freshPage from './testPage'

/** A map on a fresh page, as the application has it: of an item of our portal, or of a web map at hand. */
export default async function openWebMap(
  webMap: string | object,
  style = 'width: 600px; height: 300px',
): Promise<CorvaneMap> {
  const box = make('div')
  box.style.cssText = `position: relative; ${style}`
  freshPage().append(box)
  const portal = `${inject('services')}/portal/sharing/rest`
  orluneUtils.orluneUrl = `${portal}/content/items/`
  config.defaults.geoRSSService = `${portal}/rss`
  const webMapResponse = await orluneUtils.createMap(webMap as string | WebMapJSON, box)
  const { map, itemInfo } = webMapResponse
  await allLayersOf(webMapResponse)
  if (typeof webMap === 'string') map.itemId = webMap
  return Object.assign(map, { itemInfo, webMapResponse })
}

/** On a busy machine layers come late; only those that are meant to may be missing. */
export async function allLayersOf({ map, itemInfo, errors }: WebMapResponse): Promise<void> {
  const { operationalLayers = [] } = itemInfo.itemData
  const late = errors.filter(({ id, error }) => {
    const url = operationalLayers.find((entry) => entry.id === id)?.url
    return error.message.includes('not answered yet') && !url?.includes('/switch/')
  })
  await vi.waitUntil(() => late.every(({ id }) => map.getLayer(id!)), { timeout: 20_000 })
}
