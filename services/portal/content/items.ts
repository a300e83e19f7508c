import type Settings from '../../settings'
import type { Delivered, Item } from '../Items'
import { baseMaps } from './baseMaps'

export default function delivered(settings: Settings): Delivered[] {
  return [
    ...baseMaps.map(({ id, title, snippet, layers }) => ({
      item: item(settings, { id, title, snippet, type: 'Web Map', groups: ['basemaps'] }),
      data: { baseMap: { title, baseMapLayers: layers }, operationalLayers: [], version: '2.10' },
    })),
    {
      item: item(settings, { id: 'mapping-application', title: 'App', type: 'Web Mapping Application' }),
      data: {},
    },
  ]
}

function item(settings: Settings, given: Partial<Item> & Pick<Item, 'id' | 'title' | 'type'>): Item {
  const created = Date.UTC(2026, 0, 12, 9)
  return {
    owner: settings.accounts.publisher.username,
    typeKeywords: [],
    tags: [],
    snippet: '',
    description: '',
    accessInformation: '',
    licenseInfo: '',
    extent: [
      [-180, -85],
      [180, 85],
    ],
    access: 'public',
    groups: [],
    created,
    modified: created,
    numViews: 0,
    thumbnail: 'thumbnail/thumbnail.png',
    ...given,
  }
}
