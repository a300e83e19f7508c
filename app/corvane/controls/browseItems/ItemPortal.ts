import type Extent from '../../geometry/Extent'
import { inOneWorld } from '../../geometry/worlds'
import addressWithToken from '../../io/addressWithToken'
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

interface Found<T> {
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

  async queryItems({ bbox, ...parameters }: SearchParameters): Promise<Found<PortalItem>> {
    const { results, total } = await this.#search<PortalItem & { thumbnail?: string | null }>('search', {
      ...parameters,
      bbox: bbox && (await inDegrees(bbox)),
    })
    return {
      total,
      results: results.map(({ thumbnail, ...item }) => ({
        ...item,
        thumbnailUrl:
          thumbnail && addressWithToken(`${this.#url}/content/items/${item.id}/info/${thumbnail}`),
      })),
    }
  }

  queryGroups(parameters: SearchParameters): Promise<Found<{ id: string }>> {
    return this.#search('community/groups', parameters)
  }

  async #search<T>(path: string, parameters: object): Promise<Found<T>> {
    const content = { ...parameters, f: 'json' }
    const { results, total } = await request<Found<T>>({ url: `${this.#url}/${path}`, content })
    if (!Array.isArray(results)) throw new Error('The portal returned a response that can’t be read.')
    return { results, total }
  }
}

async function inDegrees(extent: Extent): Promise<string> {
  const [box] = (await projectExtent(inOneWorld(extent), { wkid: 4326 })) as [Extent]
  return [box.xmin, box.ymin, box.xmax, box.ymax].join(',')
}
