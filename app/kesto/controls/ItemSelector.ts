import { SignInCanceled } from 'corvane/identity/SignInCanceled'
import Control from 'toolkit/Control'
import make from 'toolkit/make'
import onlinePortal from '../onlinePortal'
import type Portal from '../Portal'
import type { PortalItem, PortalQuery, PortalUser } from '../Portal'
import portalUrlUtils from '../portalUrlUtils'
import portalUtils from '../portalUtils'
import tokenUtils from '../tokenUtils'
import { getRandomString } from '../utils/texts'
import { applyWidgetOptions, type WidgetOptions } from '../utils/widgetOptions'
import ItemTable, {
  findSelectedItems,
  type ItemContentHook,
  type ItemNode,
  isItemSelected,
  setItemSelected,
} from './_ItemTable'
import './css/itemSelector.css'
import createItemQueries from './itemSelector/createItemQueries'
import Message from './Message'
import Search from './Search'
import TabContainer3 from './TabContainer3'

export interface ItemSelectorOptions extends WidgetOptions {
  portalUrl?: string
  /** An item must have one of these types and one of these keywords. An empty list accepts any. */
  itemTypes?: string[]
  typeKeywords?: string[]
  /** `false` leaves out the online portal's public items, unless `portalUrl` is the online portal. */
  showOnlineItems?: boolean
  /** Whether to show only the featured items of the online portal. */
  onlyShowOnlineFeaturedItems?: boolean
  /** Adds content to each item's element. */
  onCreateItemContent?: ItemContentHook | null
}

interface Events {
  'item-selected': PortalItem
  'none-item-selected': []
  update: []
}

/** A tab that requires signing in. */
interface UserTab {
  view: HTMLElement
  main: HTMLElement
  signInPrompt: HTMLElement
}

const pageSize = 16

/** Lets the user select a portal item: one of their own, their organization's, a group's, or a public one. */
export default class ItemSelector extends Control<Events> {
  declaredClass = 'kesto.controls.ItemSelector'
  portalUrl: string
  portal: Portal | null
  #queries: ReturnType<typeof createItemQueries>
  #tables = {
    content: this.makeTable(),
    organization: this.makeTable(),
    group: this.makeTable(),
    portal: this.makeTable(),
    online: this.makeTable(),
  }
  #groupList = make('select', 'kesto-input', { ariaLabel: kestoNls.itemSelector.myGroup })
  #groupSearch = this.makeSearch((text) => this.#tables.group.filter(text))
  #userTabs = {
    content: this.makeUserTab(
      this.makeSearch((text) => this.#tables.content.filter(text)).domNode,
      this.#tables.content.domNode,
    ),
    organization: this.makeUserTab(
      this.makeSearch((text) => this.#tables.organization.filter(text)).domNode,
      this.#tables.organization.domNode,
    ),
    group: this.makeUserTab(this.#groupList, this.#groupSearch.domNode, this.#tables.group.domNode),
  }
  #radios = { portal: makeRadio(), online: makeRadio() }
  #publicSearchText = ''
  /** Sends the first query to the online portal, once the user selects it. */
  #searchOnline?: () => void
  #user?: Promise<PortalUser>
  #hasLoadedUserItems = false
  #hasSelection = false

  constructor(options: ItemSelectorOptions = {}, node?: HTMLElement | string | null) {
    super({ baseClass: 'kesto-item-selector' }, node)
    applyWidgetOptions(this, options)
    this.portalUrl = portalUrlUtils.getStandardPortalUrl(options.portalUrl ?? '')
    this.portal = portalUtils.getPortal(this.portalUrl)
    this.#queries = createItemQueries({
      itemTypes: options.itemTypes ?? [],
      typeKeywords: options.typeKeywords ?? [],
      orgId: this.portal?.user?.orgId,
      onlyFeatured: options.onlyShowOnlineFeaturedItems ?? false,
    })
    for (const table of Object.values(this.#tables)) {
      table.portalUrl = this.portalUrl
      table.onCreateItemContent = options.onCreateItemContent ?? null
    }
    const isOnline = portalUrlUtils.isOnline(this.portalUrl)
    const offersOnline = !isOnline && options.showOnlineItems !== false
    this.makeTabs(this.makePublicView(isOnline, offersOnline))
    this.searchPublic(offersOnline)
    this.listen(this.#groupList, 'change', () => this.searchGroup(this.#groupList.value))
    this.updateUserTabs()
  }

  /** A copy of the selected item. */
  getSelectedItem(): PortalItem | null {
    const [node] = findSelectedItems(this.domNode)
    return node ? { ...node.item } : null
  }

  private makeTabs(publicView: HTMLElement): void {
    const { content, organization, group } = this.#userTabs
    const tabs = this.own(
      new TabContainer3({
        tabs: [
          { title: kestoNls.itemSelector.myContent, content: content.view },
          { title: kestoNls.itemSelector.myOrganization, content: organization.view },
          { title: kestoNls.itemSelector.myGroup, content: group.view },
          { title: kestoNls.itemSelector.publicMap, content: publicView },
        ],
      }),
    )
    tabs.placeAt(this)
    tabs.startup()
    // The user may have signed in or out in the meantime.
    tabs.on('tabChanged', () => this.updateUserTabs())
  }

  private makeTable(): ItemTable {
    const table = this.own(new ItemTable())
    table.on('item-dom-clicked', (node) => this.selectOnly(node))
    table.on('update', () => {
      // The list may no longer contain the selected item.
      if (this.#hasSelection && !findSelectedItems(this.domNode).length) this.reportSelection()
      this.emit('update')
    })
    return table
  }

  private makeSearch(onSearch: (text: string) => void): Search {
    return this.own(new Search({ placeholder: kestoNls.itemSelector.search, onSearch }))
  }

  private makeUserTab(...parts: HTMLElement[]): UserTab {
    const [view, main] = [make('div'), make('div', 'items-of')]
    const { signIn, signInNow } = kestoNls.itemSelector
    const signInPrompt = make('div', 'sign-in')
    const button = make('button', 'kesto-btn', { type: 'button', textContent: signInNow })
    signInPrompt.append(make('p', '', { textContent: signIn }), button)
    this.listen(button, 'click', () => void this.signIn(main))
    main.append(...parts)
    view.append(main, signInPrompt)
    return { view, main, signInPrompt }
  }

  private makePublicView(isOnline: boolean, offersOnline: boolean): HTMLElement {
    const { portal, online } = this.#tables
    const sources = make('div', 'sources', { role: 'radiogroup', ariaLabel: kestoNls.itemSelector.publicMap })
    const name = `itemSources_${getRandomString()}`
    const server = portalUrlUtils.getServerByUrl(this.portalUrl)
    for (const [radio, text, isOffered] of [
      [this.#radios.portal, isOnline ? onlinePortal.name : server, true],
      [this.#radios.online, onlinePortal.name, offersOnline],
    ] as const) {
      Object.assign(radio, { name, disabled: !isOffered })
      const label = make('label', '', { hidden: !isOffered })
      label.append(radio, text)
      sources.append(label)
      this.listen(radio, 'change', () => this.showPublicItems())
    }
    this.#radios.portal.checked = true
    const search = this.makeSearch((text) => {
      this.#publicSearchText = text
      this.showPublicItems(true)
    })
    const [view, main] = [make('div'), make('div', 'items-of')]
    main.append(sources, search.domNode, portal.domNode, online.domNode)
    view.append(main)
    return view
  }

  private searchPublic(offersOnline: boolean): void {
    const { portal, online } = this.#tables
    const order = { sortField: 'numViews', sortOrder: 'desc' } as const
    portal.filteredQuery = queryOf(this.#queries.publicPortal)
    portal.searchAllItems({ ...portal.filteredQuery, ...order })
    if (offersOnline) {
      online.portalUrl = `${location.protocol}${onlinePortal.url}`
      online.filteredQuery = queryOf(this.#queries.anyOnline)
      this.#searchOnline = () => online.searchAllItems({ ...queryOf(this.#queries.publicOnline), ...order })
    }
    this.showPublicItems()
  }

  /** Shows the public items of the selected portal that match the search text. */
  private showPublicItems(isNewSearch = false): void {
    const { portal, online } = this.#tables
    const [selectedTable, otherTable] = this.#radios.online.checked ? [online, portal] : [portal, online]
    if (selectedTable === online) {
      this.#searchOnline?.()
      this.#searchOnline = undefined
    }
    selectedTable.show()
    otherTable.hide()
    if (isNewSearch || selectedTable.filteredText !== this.#publicSearchText)
      selectedTable.filter(this.#publicSearchText)
  }

  private async signIn(tab: HTMLElement): Promise<void> {
    try {
      await this.portal?.signIn()
    } catch (error) {
      if (error instanceof SignInCanceled) return
      console.error(error)
      new Message({ text: (error as Error).message })
      return
    }
    if (this.destroyed) return
    this.updateUserTabs()
    // The button that had the focus is hidden now.
    tab.querySelector<HTMLElement>('select, input')?.focus()
  }

  /** Shows the user's own tabs or asks to sign in. The tabs are filled once, as soon as the user is signed in. */
  private updateUserTabs(): void {
    const isSignedIn = tokenUtils.userHaveSignInPortal(this.portalUrl)
    const { content, organization, group } = this.#userTabs
    for (const { main, signInPrompt } of [content, organization, group]) {
      main.hidden = !isSignedIn
      signInPrompt.hidden = isSignedIn
    }
    if (!isSignedIn || this.#hasLoadedUserItems) return
    this.#hasLoadedUserItems = true
    const withUser = (container: HTMLElement, show: (user: PortalUser) => void) =>
      void this.load(() => this.getUser(), show, container)
    withUser(organization.main, ({ orgId = '' }) =>
      searchIn(this.#tables.organization, this.#queries.ofOrganization(orgId)),
    )
    withUser(content.main, ({ username }) => searchIn(this.#tables.content, this.#queries.ofUser(username)))
    withUser(group.main, (user) => this.listGroups(user))
  }

  /** All tabs share one request. After a failure, the next tab that needs the user sends another one. */
  private getUser(): Promise<PortalUser> {
    this.#user ??= this.portal!.getUser()
    this.#user.catch(() => {
      this.#user = undefined
    })
    return this.#user
  }

  private listGroups(user: PortalUser): void {
    const groups = user.getGroups().map(({ id, title }) => new Option(title, id))
    this.#groupList.replaceChildren(
      ...(groups.length ? groups : [new Option(kestoNls.itemSelector.noneGroups, 'nodata')]),
    )
    this.searchGroup(this.#groupList.value)
  }

  private searchGroup(id: string): void {
    const { group: table } = this.#tables
    const isGroup = id !== 'nodata'
    table.clear()
    this.#groupSearch.inputNode.value = ''
    this.#groupSearch.domNode.hidden = table.domNode.hidden = !isGroup
    if (isGroup) searchIn(table, this.#queries.ofGroup(id))
  }

  /** Only one item can be selected across all tables. */
  private selectOnly(clicked: ItemNode): void {
    const isActive = isItemSelected(clicked)
    for (const node of findSelectedItems(this.domNode))
      if (node !== clicked || !isActive) setItemSelected(node, false)
    this.reportSelection()
  }

  private reportSelection(): void {
    const item = this.getSelectedItem()
    this.#hasSelection = !!item
    if (item) this.emit('item-selected', item)
    else this.emit('none-item-selected')
  }
}

function makeRadio(): HTMLInputElement {
  return make('input', '', { type: 'radio' })
}

function queryOf(q: string): PortalQuery {
  return { q, start: 1, num: pageSize, f: 'json' }
}

function searchIn(table: ItemTable, q: string): void {
  table.filteredQuery = queryOf(q)
  table.searchAllItems(table.filteredQuery)
}
