/*
 * Replaces the search of a `BrowseItems` with one for layers that are ready for analysis.
 * `fetchData` first looks up the groups that hold such layers, then combines their ids into a
 * query and passes it to the browser's own `_fetchItems`. The groups found are kept in the
 * plug-in, so they last as long as it does.
 */
import type BrowseItems from '../BrowseItems'
import type { BrowsePlugin } from '../BrowseItems'
import type CardGrid from '../browseItems/CardGrid'

type Browser = Pick<BrowseItems, '_portal' | '_fetchItems'>
type Groups = { id: string }[]

const featuredQuery = 'title:"Featured Maps And Apps"'
const analysisQuery = 'title:"Quorvath Analysis Layers"'

/** Makes a `BrowseItems` show the layers that a portal offers for analysis. */
export default class PluginAnalysisLayers implements BrowsePlugin {
  /**
   * Assigned through `Object.assign`, which the compiler doesn't recognize as an initialization,
   * so the property is only declared.
   */
  declare parent: Browser
  #groups = new Map<string, Groups>()

  constructor(options: { parent: Browser }) {
    Object.assign(this, options)
  }

  static add(browser: BrowseItems, options: object = {}): void {
    // Keeps a plug-in that the browser already has. `parent` comes last, so `options` can't
    // replace it.
    browser.plugIn ??= new PluginAnalysisLayers({ ...options, parent: browser })
  }

  static remove(browser: BrowseItems): void {
    browser.plugIn = null
  }

  async fetchData(): Promise<CardGrid> {
    const { user } = this.parent._portal
    const groups = await this.#findGroups('corvaneAnalysisLayers')
    // Two groups with the ids a and b give `group:"a" OR group:"b"`. The parentheses in the query
    // keep this OR from weakening the other conditions.
    const clause = groups.map(({ id }) => `group:"${id}"`).join(' OR ')
    const query = `(type:"Map Service" OR type:"Feature Service") typekeywords:"Analysis Ready" (${clause})`
    // Items marked `Requires Credits` are left out unless there is a user with `demographics`.
    return this.parent._fetchItems(user?.demographics ? query : `${query} -typekeywords:"Requires Credits"`)
  }

  /** Requests the groups only once, unless there were none: the portal may get some later. */
  async #findGroups(key: string): Promise<Groups> {
    const cached = this.#groups.get(key)
    if (cached) return cached
    const { _portal: portal } = this.parent
    // Swaps the title in the portal's own group query and keeps the rest of it. A query without
    // that title stays as it is, and an empty one is replaced by `analysisQuery`.
    const q = portal.quorvathGroupQuery.replace(featuredQuery, analysisQuery) || analysisQuery
    // Asks for one page of at most 100 groups.
    const { results, total } = await portal.queryGroups({ q, num: 100, start: 0 })
    if (total > 0 && results.length) this.#groups.set(key, results)
    return results
  }
}
