import { existsSync, readFileSync } from 'node:fs'
import { fileURLToPath } from 'node:url'
import type { ServiceEntry } from '../../catalog/types'
import type Settings from '../../settings'
import { type BuiltInItem, createItemDefaults, type Item } from '../Items'
import baseMaps from './baseMaps'
import city from './city'
import cityRegions from './cityRegions'
import collections from './collections'
import controlRoom from './controlRoom'
import crewsAt from './crews'
import districts from './districts'
import everyKind from './everyKind'
import fromAbove from './fromAbove'
import greatCities from './greatCities'
import heatAndDots from './heatAndDots'
import heritage from './heritage'
import incidents from './incidents'
import manyLayers from './manyLayers'
import neighbourhood from './neighbourhood'
import people from './people'
import planning from './planning'
import publicSpace from './publicSpace'
import readyLayers from './readyLayers'
import review from './review'
import secured from './secured'
import serviceItems from './services'
import troubled from './troubled'
import unitedStates from './unitedStates'
import type WebMap from './WebMap'
import webMapOf from './webMapOf'
import world from './world'

/** The portal lists these first, in this order, and then any other maps in this folder. */
const maps: WebMap[] = [
  people,
  city,
  districts,
  neighbourhood,
  controlRoom,
  incidents,
  world,
  cityRegions,
  greatCities,
  heatAndDots,
  planning,
  publicSpace,
  review,
  fromAbove,
  collections,
  unitedStates,
  secured,
  heritage,
  manyLayers,
  everyKind,
]

const configPath = fileURLToPath(new URL('../../../app/config.json', import.meta.url))

/** The items that come with the system. */
export default function createBuiltInItems(
  { accounts }: Settings,
  services: ServiceEntry[],
  hasSwitches = false,
  folderMaps: WebMap[] = [],
): BuiltInItem[] {
  const owner = accounts.publisher.username
  const listedIds = [...maps, troubled].map(({ id }) => id)
  const unlisted = folderMaps.filter(({ id }) => !listedIds.includes(id))
  return [
    ...[...maps, ...unlisted, ...(hasSwitches ? [troubled] : [])].map((map) => ({
      item: itemOf(owner, { ...describe(map), typeKeywords: ['Map', 'Online Map', 'Web Map'] }),
      data: webMapOf(map),
    })),
    ...baseMaps.map(({ id, title, snippet, baseMapLayers }) => ({
      item: itemOf(owner, {
        id,
        title,
        snippet,
        type: 'Web Map',
        typeKeywords: ['Map', 'Online Map', 'Web Map'],
        tags: ['base map'],
        groups: ['basemaps'],
      }),
      data: webMapOf({ baseMap: { title, baseMapLayers }, layers: [] }),
    })),
    {
      item: itemOf(owner, {
        id: 'mapping-application',
        title: 'Mapping Application',
        snippet: 'The default application, stored in the portal',
        type: 'Web Mapping Application',
        typeKeywords: ['Map', 'Mapping Site', 'Online Map'],
        tags: ['application'],
        url: null,
      }),
      get data() {
        if (!existsSync(configPath)) return undefined
        // This also removes the byte order mark that some editors on Windows add.
        return JSON.parse(new TextDecoder().decode(readFileSync(configPath)))
      },
    },
    {
      item: itemOf(owner, {
        id: 'crews',
        title: 'Crews on Duty',
        snippet: 'Locations of the city’s crews, updated every minute',
        type: 'Feature Collection',
        typeKeywords: ['Feature Collection'],
        tags: ['city', 'live'],
      }),
      get data() {
        return crewsAt(Date.now())
      },
    },
    ...[...serviceItems(services), ...readyLayers].map((item) => ({ item: itemOf(owner, item) })),
  ]
}

function describe({ id, title, snippet, tags, extent, access, groups = [] }: WebMap) {
  return { id, title, snippet, tags, extent, access: access ?? ('public' as const), groups, type: 'Web Map' }
}

function itemOf(owner: string, properties: Partial<Item> & Pick<Item, 'id' | 'title' | 'type'>): Item {
  const created = Date.UTC(2026, 0, 12, 9)
  return {
    ...createItemDefaults(),
    owner,
    extent: [
      [-170, -56],
      [180, 78],
    ],
    access: 'public',
    created,
    modified: created,
    thumbnail: 'thumbnail/thumbnail.png',
    ...properties,
  }
}
