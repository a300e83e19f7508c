import { operation, originOf, parametersOf } from '../Family'
import ServiceFault from '../ServiceFault'
import type { Item } from './Items'
import itemRecord from './itemRecord'
import { mayRead, type Operation, organization } from './Portal'
import page from './page'
import parseQuery, { hasWords } from './query'

const orders: Record<string, (item: Item) => string | number> = {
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

/** Finds items that whoever asks may see. */
const search: Operation = (server, portal) => {
  operation(server, '/search', (request) => {
    const user = portal.users.find(portal.tokens.userOf(request))
    const parameters = parametersOf(request)
    const { sortField, sortOrder } = parameters
    const query = parseQuery(parameters.q ?? '')
    const found = portal.items.all.filter(
      (item) => mayRead(portal, item, user) && query.matches(searchable(item)),
    )
    if (sortField) {
      const field = sortField.toLowerCase()
      const order = Object.hasOwn(orders, field) && orders[field]
      if (!order) throw new ServiceFault(400, `Items can't be sorted by "${sortField}".`)
      found.sort((a, b) => compare(order(a), order(b)) * (sortOrder?.toLowerCase() === 'desc' ? -1 : 1))
    } else {
      // What is named like the words asked for comes first, then what people look at most.
      const rank = (item: Item) => query.words.filter((word) => hasWords(item.title, word)).length
      found.sort((a, b) => rank(b) - rank(a) || b.numViews - a.numViews)
    }
    const answer = page(found, parameters)
    return { ...answer, results: answer.results.map((item) => itemRecord(item, originOf(request))) }
  })
}

export default search

function searchable(item: Item) {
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
      title: [item.title],
      tags: item.tags,
      snippet: [item.snippet],
      description: [item.description.replace(/<[^>]*>/g, ' ')],
      kind: [item.type, item.owner],
    },
  }
}

function compare(a: string | number, b: string | number): number {
  return typeof a === 'string' && typeof b === 'string' ? a.localeCompare(b) : Number(a) - Number(b)
}
