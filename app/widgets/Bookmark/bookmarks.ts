import type { ExtentJSON } from 'corvane/geometry/Geometry'
import type CorvaneMap from 'corvane/map'
import store from 'toolkit/store'

/** A named view of the map, as stored in configurations and in the browser. */
export type Bookmark = {
  /** The name that was entered. */
  name: string
  /** The name that is shown, with a number if another bookmark has the same name. */
  displayName?: string
  extent?: Omit<ExtentJSON, 'spatialReference'> & Partial<Pick<ExtentJSON, 'spatialReference'>>
  /** On a 3D map: x, y, and z in degrees and meters, heading, and tilt. */
  camera?: number[]
  thumbnail?: string
  /** Whether the bookmark comes from the web map, so that users can't delete it. */
  isInWebmap?: boolean
}

/** The bookmarks of the web map. */
export function bookmarksOf({ itemInfo }: CorvaneMap): Bookmark[] {
  const bookmarks = (itemInfo?.itemData.bookmarks ?? []) as Bookmark[]
  return bookmarks.map((bookmark) => ({ ...bookmark, isInWebmap: true }))
}

/**
 * The configured bookmarks. Copies from another web map are replaced with this map's own bookmarks. If any copy has the
 * name or extent of one of these, the copies are from this map, and are kept. Bookmarks that the author has edited
 * since have a `thumbnail`, and are always kept.
 */
export function adaptToMap(map: CorvaneMap, bookmarks: Bookmark[]): Bookmark[] {
  const mapBookmarks = bookmarksOf(map)
  const isCopy = ({ isInWebmap, thumbnail }: Bookmark) => isInWebmap && thumbnail === undefined
  const getExtentKey = ({ extent }: Bookmark) => JSON.stringify(extent)
  const isOnMap = (one: Bookmark) =>
    mapBookmarks.some((other) => other.name === one.name || getExtentKey(other) === getExtentKey(one))
  const areFromThisMap = bookmarks.some((bookmark) => bookmark.isInWebmap && isOnMap(bookmark))
  if (!mapBookmarks.length || !bookmarks.some(isCopy) || areFromThisMap) return bookmarks
  return [...mapBookmarks, ...bookmarks.filter((bookmark) => !isCopy(bookmark))]
}

/** Numbers equal names: the second "Park" shows as "Park(1)". */
export function numberDuplicates(bookmarks: Bookmark[]): void {
  const counts = new Map<string, number>()
  const incrementCount = (name: string) => {
    const count = (counts.get(name) ?? -1) + 1
    counts.set(name, count)
    return count
  }
  for (const bookmark of bookmarks) {
    const { name } = bookmark
    const count = incrementCount(name)
    const numbered = `${name}(${count})`
    if (!count) bookmark.displayName = name
    else if (incrementCount(numbered)) bookmark.displayName = `${name}(${incrementCount(name)})`
    else bookmark.displayName = numbered
  }
}

/** The key of the stored list of a widget's bookmarks. The keys of the bookmarks themselves start with it. */
export function listKey(widgetName: string, is3D: boolean): string {
  return `${widgetName}.${is3D ? '3D' : '2D'}`
}

export function readBookmarks(key: string): Bookmark[] {
  return [...readRecords(key).values()]
}

function readRecords(key: string): Map<string, Bookmark> {
  const keys = store.get<unknown>(key)
  const bookmarkKeys = (Array.isArray(keys) ? keys : [])
    .map(String)
    .filter((bookmarkKey) => bookmarkKey.startsWith(`${key}.`))
  return new Map(
    bookmarkKeys.flatMap((bookmarkKey) => {
      const bookmark = store.get<Bookmark>(bookmarkKey)
      return bookmark ? [[bookmarkKey, bookmark] as const] : []
    }),
  )
}

/** Stores the whole list. If the browser refuses, the previous list is kept, and the error is thrown. */
export function storeBookmarks(key: string, bookmarks: Bookmark[]): void {
  const previous = readRecords(key)
  const records = new Map<string, Bookmark>()
  for (const bookmark of bookmarks) {
    let bookmarkKey = `${key}.${bookmark.displayName}`
    // A numbered name can be the same as another bookmark's.
    while (records.has(bookmarkKey)) bookmarkKey += '_'
    records.set(bookmarkKey, bookmark)
  }
  try {
    for (const [bookmarkKey, bookmark] of records) store.set(bookmarkKey, bookmark)
    // Store the list last, so that other pages, which are notified of it, find all bookmarks that it refers to.
    store.set(key, [...records.keys()])
  } catch (error) {
    removeOthers(records, previous)
    for (const [bookmarkKey, bookmark] of previous) store.set(bookmarkKey, bookmark)
    throw error
  }
  removeOthers(previous, records)
}

function removeOthers(records: Map<string, Bookmark>, kept: Map<string, Bookmark>): void {
  for (const bookmarkKey of records.keys()) if (!kept.has(bookmarkKey)) store.remove(bookmarkKey)
}

/** Whether two pages have the same bookmark, even if they have numbered it differently. */
export function isSame(...pair: [Bookmark, Bookmark]): boolean {
  const [one, other] = pair.map(({ displayName: _number, ...rest }) => JSON.stringify(rest))
  return one === other
}
