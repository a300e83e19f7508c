import { originOf, parametersOf, registerReadOperation } from '../Endpoints'
import { readJson } from '../layers/parameters'
import ServiceFault from '../ServiceFault'
import Pause from '../turns/Pause'
import type { Item } from './Items'
import itemRecord from './itemRecord'
import { mayRead, type Operation, organization } from './Portal'
import paginate from './paginate'
import parseQuery, { type Searchable, wordsOf } from './query'

const sortKeys: Record<string, (item: Item) => string | number> = {
  title: (item) => item.title.toLowerCase(),
  name: (item) => item.title.toLowerCase(),
  type: (item) => item.type.toLowerCase(),
  owner: (item) => item.owner.toLowerCase(),
  created: (item) => item.created,
  uploaded: (item) => item.created,
  modified: (item) => item.modified,
  numviews: (item) => item.numViews,
  avgrating: () => 0,
  numratings: () => 0,
  numcomments: () => 0,
}

/** Searches the items that the user may read. */
const search: Operation = (server, portal) => {
  registerReadOperation(server, '/search', async (request) => {
    const user = portal.users.find(portal.tokens.userOf(request))
    const parameters = parametersOf(request)
    const { sortField, sortOrder } = parameters
    const query = parseQuery(parameters.q ?? '')
    const area = readArea(parameters.bbox)
    const ranks = new Map<Item, number>()
    const pause = new Pause()
    for (const item of portal.items.all) {
      // Comparing items with up to a thousand words takes time, so let other requests in between.
      if (pause.isDue) await pause.take()
      const isFound =
        mayRead(portal, item, user) && (!area || intersects(item, area)) && query.matches(toSearchable(item))
      if (isFound) ranks.set(item, query.rank(toSearchable(item).texts.title[0]))
    }
    const found = [...ranks.keys()]
    if (sortField) {
      const field = sortField.toLowerCase()
      const sortKey = Object.hasOwn(sortKeys, field) && sortKeys[field]
      if (!sortKey) throw new ServiceFault(400, `Items can't be sorted by "${sortField}".`)
      found.sort((a, b) => compare(sortKey(a), sortKey(b)) * (sortOrder?.toLowerCase() === 'desc' ? -1 : 1))
    } else {
      // Titles with the most search words come first, then the items with the most views.
      found.sort((a, b) => ranks.get(b)! - ranks.get(a)! || b.numViews - a.numViews)
    }
    const listing = paginate(found, parameters)
    return { ...listing, results: listing.results.map((item) => itemRecord(item, originOf(request))) }
  })
}

export default search

/** "west,south,east,north" in degrees, or an extent as JSON text. */
function readArea(text: string | undefined): number[] | undefined {
  if (!text?.trim()) return
  const { xmin, ymin, xmax, ymax } = text.includes('{') ? readJson<Record<string, number>>(text, 'bbox') : {}
  const bounds = text.includes('{') ? [xmin, ymin, xmax, ymax] : text.split(',').map(Number)
  if (bounds.length === 4 && bounds.every(Number.isFinite)) return bounds
  throw new ServiceFault(400, 'The parameter "bbox" must contain four numbers.')
}

function intersects({ extent }: Item, [west, south, east, north]: number[]): boolean {
  if (extent.length < 2) return false
  const [[left, bottom], [right, top]] = extent
  return left <= east && right >= west && bottom <= north && top >= south
}

/** Cached for each version of an item: changed items are new objects. */
const cache = new WeakMap<Item, Searchable>()

function toSearchable(item: Item): Searchable {
  const record = cache.get(item) ?? describe(item)
  cache.set(item, record)
  return record
}

/** How many characters of a description are searched. */
const maxDescriptionLength = 10_000

function describe(item: Item): Searchable {
  return {
    exact: {
      id: [item.id],
      type: [item.type],
      owner: [item.owner],
      access: [item.access],
      group: item.groups,
      orgid: [organization],
      typekeywords: item.typeKeywords,
    },
    texts: {
      title: [wordsOf(item.title)],
      tags: item.tags.map(wordsOf),
      snippet: [wordsOf(item.snippet)],
      description: [wordsOf(item.description.slice(0, maxDescriptionLength).replace(/<[^<>]*>/g, ' '))],
      kind: [item.type, item.owner].map(wordsOf),
    },
  }
}

function compare(a: string | number, b: string | number): number {
  return typeof a === 'string' && typeof b === 'string' ? a.localeCompare(b) : Number(a) - Number(b)
}
