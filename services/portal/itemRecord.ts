import { type Item, placeholderOrigin } from './Items'
import { organization } from './Portal'

/** An item as the portal returns it. */
export default function itemRecord({ groups: _, dataType: __, ...item }: Item, origin: string) {
  return {
    ...item,
    url: item.url?.replaceAll(placeholderOrigin, origin) ?? null,
    orgId: organization,
    guid: null,
    name: item.name ?? null,
    culture: 'en-us',
    properties: null,
    documentation: null,
    listed: false,
    commentsEnabled: false,
    numComments: 0,
    numRatings: 0,
    avgRating: 0,
    size: -1,
  }
}
