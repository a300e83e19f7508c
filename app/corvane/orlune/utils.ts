import kernel from '../kernel'
import request from '../request'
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

/** The items of a portal, and the maps that some of them describe. */
const orluneUtils = {
  /** The address below which items lie. */
  orluneUrl: `${kernel._orluneUrl}/content/items/`,

  /** An item with its data; fails with what the portal says. */
  async getItem<Data = WebMapJSON>(itemId: string): Promise<ItemInfo<Data>> {
    const url = `${orluneUtils.orluneUrl.replace(/\/*$/, '/')}${encodeURIComponent(itemId)}`
    const content = { f: 'json' }
    const [item, itemData] = await Promise.all([
      request<ItemJSON>({ url, content }),
      request<Data>({ url: `${url}/data`, content }),
    ])
    return { item, itemData }
  },

  /** Makes the map of a portal's item, or of a web map that is at hand, in an element. */
  async createMap(
    map: string | GivenMap,
    element: HTMLElement | string,
    options: CreateMapOptions = {},
  ): Promise<WebMapResponse> {
    const info = typeof map === 'string' ? await orluneUtils.getItem(map) : withItem(map)
    if (!info.itemData?.baseMap && !info.itemData?.operationalLayers)
      throw new Error(`The item "${info.item.title ?? map}" is no web map.`)
    return createWebMap(info, element, options, (id) => orluneUtils.getItem<unknown>(id))
  },
}

function withItem(map: GivenMap): ItemInfo {
  return 'itemData' in map ? map : { item: {}, itemData: map }
}

export default orluneUtils
