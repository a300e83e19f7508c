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

/** A web map that is at hand, with or without the item that it belongs to. */
type GivenMap = WebMapJSON | ItemInfo

/** Items that were asked for before anybody needed them, by their addresses. */
const ahead = new Map<string, Promise<ItemInfo<unknown>>>()

/** The items of a portal, and the maps that some of them describe. */
const orluneUtils = {
  /** The address below which items lie. */
  orluneUrl: `${kernel._orluneUrl}/content/items/`,

  /** An item with its data; fails with what the portal says. */
  async getItem<Data = WebMapJSON>(itemId: string, signal?: AbortSignal): Promise<ItemInfo<Data>> {
    const url = addressOf(itemId)
    const early = ahead.get(url)
    ahead.delete(url)
    return (early ?? readItem(url, signal)) as Promise<ItemInfo<Data>>
  },

  /** Asks for an item that is needed soon: the next `getItem` for it has the answer. */
  expectItem(itemId: string): void {
    const url = addressOf(itemId)
    const answer = readItem(url)
    // Whoever needs the item is told.
    answer.catch(() => undefined)
    ahead.set(url, answer)
  },

  /** Makes the map of a portal's item, or of a web map that is at hand, in an element. */
  async createMap(
    map: string | GivenMap,
    element: HTMLElement | string,
    options: CreateMapOptions = {},
  ): Promise<WebMapResponse> {
    const info = typeof map === 'string' ? await orluneUtils.getItem(map, options.signal) : withItem(map)
    if (!info.itemData?.baseMap && !info.itemData?.operationalLayers)
      throw new Error(`The item "${info.item.title ?? map}" isn't a web map.`)
    return createWebMap(info, element, options, (id) => orluneUtils.getItem<unknown>(id))
  },
}

function addressOf(itemId: string): string {
  return `${orluneUtils.orluneUrl.replace(/\/*$/, '/')}${encodeURIComponent(itemId)}`
}

async function readItem(url: string, signal?: AbortSignal): Promise<ItemInfo<unknown>> {
  const [item, itemData] = await Promise.all([
    readDescription<ItemJSON>(url, { signal }),
    readDescription(`${url}/data`, { signal }),
  ])
  return { item, itemData }
}

function withItem(map: GivenMap): ItemInfo {
  return 'itemData' in map ? map : { item: {}, itemData: map }
}

export default orluneUtils
