import type Extent from '../../geometry/Extent'
import { moveToMainWorld } from '../../geometry/worlds'
import addToken from '../../io/addToken'
import sharingUrl from '../../orlune/sharingUrl'
import request from '../../request'
import projectExtent from './projectExtent'

export interface PortalItem {
  id: string
  title?: string | null
  name?: string | null
  snippet?: string | null
  url?: string | null
  thumbnailUrl?: string | null
  [member: string]: unknown
}

export interface SearchParameters {
  q?: string
  num?: number
  /** Starts at 1. */
  start?: number
  sortField?: string
  sortOrder?: 'asc' | 'desc'
  bbox?: Extent | null
}

interface SearchResults<T> {
  results: T[]
  total: number
}

/** Searches a portal for items and groups. */
export default class ItemPortal {
  readonly quorvathGroupQuery: string
  readonly user: { demographics?: boolean } | null
  readonly staticImagesUrl: string
  #url: string

  constructor(portalUrl: string, self: object | null = {}) {
    const { quorvathGroupQuery = '', user = null } = (self ?? {}) as Partial<ItemPortal>
    this.quorvathGroupQuery = quorvathGroupQuery
    this.user = user
    this.#url = sharingUrl(portalUrl)
    this.staticImagesUrl = this.#url.replace(/\/sharing\/rest$/, '/home/images')
  }

  async queryItems({ bbox, ...parameters }: SearchParameters): Promise<SearchResults<PortalItem>> {
    const { results, total } = await this.#search<PortalItem & { thumbnail?: string | null }>('search', {
      ...parameters,
      bbox: bbox && (await toBbox(bbox)),
    })
    return {
      total,
      results: results.map(({ thumbnail, ...item }) => ({
        ...item,
        thumbnailUrl: thumbnail && addToken(`${this.#url}/content/items/${item.id}/info/${thumbnail}`),
      })),
    }
  }

  queryGroups(parameters: SearchParameters): Promise<SearchResults<{ id: string }>> {
    return this.#search('community/groups', parameters)
  }

  async #search<T>(path: string, parameters: object): Promise<SearchResults<T>> {
    const content = { ...parameters, f: 'json' }
    const { results, total } = await request<SearchResults<T>>({ url: `${this.#url}/${path}`, content })
    if (!Array.isArray(results)) throw new Error('The portal returned a response that can’t be read.')
    return { results, total }
  }
}

async function toBbox(extent: Extent): Promise<string> {
  const [box] = (await projectExtent(moveToMainWorld(extent), { wkid: 4326 })) as [Extent]
  return [box.xmin, box.ymin, box.xmax, box.ymax].join(',')
}
