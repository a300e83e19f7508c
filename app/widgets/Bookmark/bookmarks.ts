import type { ExtentJSON } from 'corvane/geometry/Geometry'
import type CorvaneMap from 'corvane/map'
import store from 'toolkit/store'

/** A view of the map under a name, as configurations and the browser keep it. */
export type Bookmark = {
  /** As it was typed. */
  name: string
  /** As it is shown: equal names are told apart. */
  displayName?: string
  extent?: Omit<ExtentJSON, 'spatialReference'> & Partial<Pick<ExtentJSON, 'spatialReference'>>
  /** On a 3D map: x, y and z in degrees and metres, heading and tilt. */
  camera?: number[]
  thumbnail?: string
  /** Comes with the web map, and stays. */
  isInWebmap?: boolean
}

/** Those that come with the map. */
export function bookmarksOf({ itemInfo }: CorvaneMap): Bookmark[] {
  const bookmarks = (itemInfo?.itemData.bookmarks ?? []) as Bookmark[]
  return bookmarks.map((bookmark) => ({ ...bookmark, isInWebmap: true }))
}

/**
 * What was configured. What was copied from another map gives way to the bookmarks of this one, unless any that came
 * with a map is known here; what an author has edited since, which has a picture or a place for one, is the author's.
 */
export function configuredFor(map: CorvaneMap, bookmarks: Bookmark[]): Bookmark[] {
  const own = bookmarksOf(map)
  const isCopy = ({ isInWebmap, thumbnail }: Bookmark) => isInWebmap && thumbnail === undefined
  const placeOf = ({ extent }: Bookmark) => JSON.stringify(extent)
  const isKnown = (one: Bookmark) =>
    own.some((other) => other.name === one.name || placeOf(other) === placeOf(one))
  const isOfThisMap = bookmarks.some((bookmark) => bookmark.isInWebmap && isKnown(bookmark))
  if (!own.length || !bookmarks.some(isCopy) || isOfThisMap) return bookmarks
  return [...own, ...bookmarks.filter((bookmark) => !isCopy(bookmark))]
}

/** Numbers equal names: the second "Park" shows as "Park(1)". */
export function nameApart(bookmarks: Bookmark[]): void {
  const counts = new Map<string, number>()
  const raise = (name: string) => {
    const count = (counts.get(name) ?? -1) + 1
    counts.set(name, count)
    return count
  }
  for (const bookmark of bookmarks) {
    const { name } = bookmark
    const count = raise(name)
    const numbered = `${name}(${count})`
    if (!count) bookmark.displayName = name
    else if (raise(numbered)) bookmark.displayName = `${name}(${raise(name)})`
    else bookmark.displayName = numbered
  }
}

/** The key of the list of a widget's bookmarks; each of them has a key that begins with it. */
export function listKey(widgetName: string, is3D: boolean): string {
  return `${widgetName}.${is3D ? '3D' : '2D'}`
}

export function readBookmarks(key: string): Bookmark[] {
  return [...readRecords(key).values()]
}

function readRecords(key: string): Map<string, Bookmark> {
  const keys = store.get<unknown>(key)
  const own = (Array.isArray(keys) ? keys : []).map(String).filter((entry) => entry.startsWith(`${key}.`))
  return new Map(
    own.flatMap((entry) => {
      const bookmark = store.get<Bookmark>(entry)
      return bookmark ? [[entry, bookmark] as const] : []
    }),
  )
}

/** Writes the whole list anew. Where the browser doesn't take it, it keeps the former one. */
export function keepBookmarks(key: string, bookmarks: Bookmark[]): void {
  const former = readRecords(key)
  const records = new Map<string, Bookmark>()
  for (const bookmark of bookmarks) {
    let own = `${key}.${bookmark.displayName}`
    // Numbering can end in a name that another one has.
    while (records.has(own)) own += '_'
    records.set(own, bookmark)
  }
  try {
    for (const [entry, bookmark] of records) store.set(entry, bookmark)
    // Last: other pages that hear of it find all that it names.
    store.set(key, [...records.keys()])
  } catch (error) {
    removeOthers(records, former)
    for (const [entry, bookmark] of former) store.set(entry, bookmark)
    throw error
  }
  removeOthers(former, records)
}

function removeOthers(records: Map<string, Bookmark>, kept: Map<string, Bookmark>): void {
  for (const entry of records.keys()) if (!kept.has(entry)) store.remove(entry)
}

/** Whether two pages mean the same one, however each of them numbers it. */
export function isSame(...pair: [Bookmark, Bookmark]): boolean {
  const [one, other] = pair.map(({ displayName: _number, ...own }) => JSON.stringify(own))
  return one === other
}
