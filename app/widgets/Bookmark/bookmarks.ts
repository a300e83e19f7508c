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
  const keys = store.get<unknown>(key)
  return (Array.isArray(keys) ? keys : [])
    .filter((entry) => String(entry).startsWith(key))
    .flatMap((entry) => store.get<Bookmark>(entry) ?? [])
}

/** Writes the whole list anew. */
export function keepBookmarks(key: string, bookmarks: Bookmark[]): void {
  const former = store.get<unknown>(key)
  for (const entry of Array.isArray(former) ? former : []) store.remove(entry)
  const keys = new Set<string>()
  for (const bookmark of bookmarks) {
    let own = `${key}.${bookmark.displayName}`
    // Numbering can end in a name that another one has.
    while (keys.has(own)) own += '_'
    keys.add(own)
    store.set(own, bookmark)
  }
  store.set(key, [...keys])
}
