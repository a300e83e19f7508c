import kernel from '../kernel'
import readDescription from '../readDescription'
import createWebMap, { type CreateMapOptions, type WebMapResponse } from './webMap/createMap'
import type { ItemJSON, WebMapJSON } from './webMap/WebMap'

export type { CreateMapOptions, LayerFailure, WebMapResponse } from './webMap/createMap'
export type * from './webMap/WebMap'

export interface ItemInfo<Data = WebMapJSON> {
  item: ItemJSON
  itemData: Data
}

/** A web map that has already been read, with or without its item. */
type WebMapSource = WebMapJSON | ItemInfo

/** Items that were requested in advance, by URL. */
const preloadedItems = new Map<string, Promise<ItemInfo<unknown>>>()

/** The items of a portal, and the maps that some of them describe. */
const orluneUtils = {
  /** The base URL of all items. */
  orluneUrl: `${kernel._orluneUrl}/content/items/`,

  /** Reads an item with its data, or fails with the portal's message. */
  async getItem<Data = WebMapJSON>(itemId: string, signal?: AbortSignal): Promise<ItemInfo<Data>> {
    const url = getItemUrl(itemId)
    const preloaded = preloadedItems.get(url)
    preloadedItems.delete(url)
    return (preloaded ?? readItem(url, signal)) as Promise<ItemInfo<Data>>
  },

  /** Requests an item that will be needed soon. The next `getItem` for it uses the response. */
  preloadItem(itemId: string): void {
    const url = getItemUrl(itemId)
    const request = readItem(url)
    // `getItem` reports the error.
    request.catch(() => undefined)
    preloadedItems.set(url, request)
  },

  /** Creates the map for a portal's item, or for a given web map, in an element. */
  async createMap(
    map: string | WebMapSource,
    element: HTMLElement | string,
    options: CreateMapOptions = {},
  ): Promise<WebMapResponse> {
    const info = typeof map === 'string' ? await orluneUtils.getItem(map, options.signal) : withItem(map)
    if (!info.itemData?.baseMap && !info.itemData?.operationalLayers)
      throw new Error(`The item "${info.item.title ?? map}" isn't a web map.`)
    return createWebMap(info, element, options, (id) => orluneUtils.getItem<unknown>(id))
  },
}

function getItemUrl(itemId: string): string {
  return `${orluneUtils.orluneUrl.replace(/\/*$/, '/')}${encodeURIComponent(itemId)}`
}

async function readItem(url: string, signal?: AbortSignal): Promise<ItemInfo<unknown>> {
  const [item, itemData] = await Promise.all([
    readDescription<ItemJSON>(url, { signal }),
    readDescription(`${url}/data`, { signal }),
  ])
  return { item, itemData }
}

function withItem(map: WebMapSource): ItemInfo {
  return 'itemData' in map ? map : { item: {}, itemData: map }
}

export default orluneUtils
