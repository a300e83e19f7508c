import { locale } from 'toolkit/i18n'
import addToken from '../../io/addToken'
import request from '../../request'
import type { BasemapOptions } from '../Basemap'

/** A group that the caller selected instead of the portal's own. */
export type GroupQuery = { id?: string; owner?: string; title?: string }

interface Item {
  id: string
  title?: string
  thumbnail?: string | null
}

/** For portals that don't specify a group of basemaps. */
const defaultQuery = 'title:"Base Maps"'

/** The basemaps in a portal's group, sorted by name. Rejects if there are none. */
export default async function findBasemaps(
  sharingUrl: string,
  { group, withBing }: { group?: GroupQuery | null; withBing: boolean },
): Promise<BasemapOptions[]> {
  const load = <T>(path: string, content: object = {}) =>
    request<T>({ url: `${sharingUrl}/${path}`, content: { f: 'json', ...content } })
  const search = async (path: string, content: object) =>
    (await load<{ results?: Item[] }>(path, content)).results ?? []
  const findGroupId = async (q: string) => (await search('community/groups', { q }))[0]?.id

  const id = group?.id ?? (await findGroupId(group ? toSearchQuery(group) : await getPortalQuery()))
  const items = id
    ? await search('search', {
        q: `group:${id} AND type:"web map"`,
        sortField: 'name',
        sortOrder: 'desc',
        num: 50,
      })
    : []
  if (!items.length) throw new Error('There are no web maps in the group.')
  return items
    .filter(({ title }) => withBing || (title && !title.includes('Bing Maps')))
    .map((item) => ({
      title: item.title,
      itemId: item.id,
      thumbnailUrl: item.thumbnail
        ? addToken(`${sharingUrl}/content/items/${item.id}/info/${item.thumbnail}`)
        : '',
    }))
    .reverse()

  async function getPortalQuery(): Promise<string> {
    const self = load<{ basemapGalleryGroupQuery?: string }>('portals/self', { culture: locale.current })
    return (await self.catch(() => null))?.basemapGalleryGroupQuery || defaultQuery
  }
}

function toSearchQuery({ title, owner }: GroupQuery): string {
  return `title:"${title?.replaceAll('"', '')}" AND owner:${owner}`
}
