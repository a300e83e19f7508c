import kernel from 'corvane/kernel'
import Control from 'toolkit/Control'
import settleWithin from 'toolkit/settleWithin'
import type ServiceBrowserRule from '../ServiceBrowserRule'
import type { RestInfo } from '../ServiceBrowserRule'
import { applyWidgetOptions, type WidgetOptions } from '../utils/widgetOptions'
import Tree, { type CheckTreeItem, type TreeNode } from './_Tree'
import LoadingShelter from './LoadingShelter'
import readItems, { getOriginalError, logFailure, needsSignIn } from './serviceBrowser/readItems'
import { isServicesRoot, parseServiceUrl, servicesRootOf } from './serviceBrowser/serviceUrls'
import TreeModel from './TreeModel'
import './css/serviceBrowser.css'

/** An item in the tree: the root, a folder, a service, or something in a service. */
export interface ServiceBrowserItem extends CheckTreeItem {
  id: string
  name: string
  type: string
  /** Missing only for the root. */
  url?: string
  /** The service's description, if it is available without signing in. Items with the same URL share it. */
  definition?: RestInfo
  /** Whether the items in it are loading. */
  checking?: boolean
  /** Whether the items in it have loaded, or failed to. */
  checked?: boolean
}

export interface SelectedItem {
  name: string
  url?: string
  definition?: RestInfo
}

type ServiceNode = TreeNode<ServiceBrowserItem>
type ClickArguments = [item: ServiceBrowserItem, node: ServiceNode, event: Event]

export interface ServiceBrowserOptions extends WidgetOptions {
  /** The URL of a services directory, a folder, a service, or something in a service. It is listed at once. */
  url?: string
  /** Whether more than one leaf can be selected. */
  multiple?: boolean
  /** Called on every click, after the selection has changed. */
  _onTreeClick?: (...click: ClickArguments) => void
}

const template = `
<div>
  <div class="service-browser-tree" data-attach-point="treeNode"></div>
  <p class="nothing" role="status" data-attach-point="nothingNode"></p>
</div>`

/** Milliseconds to wait for a whole directory. After that, the user can select from what has loaded. */
const timeout = 1000

/**
 * Lists a services directory, level by level, to select from it. A rule defines what counts as a service, what it
 * contains, and what can be selected.
 */
export default class BasicServiceBrowser extends Control<{
  'tree-open': [item: ServiceBrowserItem, node: ServiceNode]
  'tree-click': ClickArguments
  error: string
}> {
  url: string
  readonly multiple: boolean
  readonly rule: ServiceBrowserRule
  readonly tree: Tree<ServiceBrowserItem>
  readonly shelter = new LoadingShelter({ hidden: true })
  #model = new TreeModel<ServiceBrowserItem>({ id: 'root', name: 'Services Root', type: 'root' })
  #lastId = 0
  /** Aborted when the current list is no longer needed. */
  #listController = new AbortController()
  /** Rejects the promise of the current `setUrl`. */
  #cancelSetUrl = () => {}
  /** Folders that load together with their directory. */
  #pendingFolders = new Map<ServiceBrowserItem, Promise<void>>()

  constructor(
    options: ServiceBrowserOptions & { rule: ServiceBrowserRule },
    node?: HTMLElement | string | null,
  ) {
    super({ template, baseClass: 'kesto-basic-service-browser' }, node)
    applyWidgetOptions(this, options)
    this.url = options.url ?? ''
    this.multiple = !!options.multiple
    this.rule = options.rule
    if (options._onTreeClick) this._onTreeClick = options._onTreeClick
    this.tree = this.own(
      new Tree<ServiceBrowserItem>(
        {
          model: this.#model,
          label: kestoNls.basicServiceBrowser.services,
          multiple: this.multiple,
          isLeafItem: (item) => this.isLeafItem(item),
          loadChildren: (item, signal) => this.openItem(item, signal),
          getIcon: (item, isOpen) => iconOf(this.rule, item, isOpen),
          getNote: ({ type }) => (this.isServiceTypeSupported(type) ? type : ''),
          onOpen: (item, treeNode) => this.emit('tree-open', item, treeNode),
          onClick: (...click) => {
            this._onTreeClick(...click)
            this.emit('tree-click', ...click)
          },
        },
        this.attached('treeNode'),
      ),
    )
    this.own(this.shelter.placeAt(this, 'first'))
    this.own({
      remove: () => {
        this.#listController.abort()
        this.#cancelSetUrl()
      },
    })
    if (this.url) void this.setUrl(this.url)
  }

  /**
   * Lists what is at a URL. The promise resolves when the list is complete. It rejects without a reason if the URL
   * can't be that of a services directory, and with an `AbortError` if another URL replaces it.
   */
  setUrl(url: string): Promise<void> {
    this.#cancelSetUrl()
    const serviceUrl = parseServiceUrl(url)
    const promise = serviceUrl ? this.loadList(serviceUrl) : Promise.reject()
    // Owners that only listen to "error" don't handle the rejection.
    promise.catch(() => {})
    return promise
  }

  reset(): void {
    this.url = ''
    this.clear()
  }

  getSelectedItems(): SelectedItem[] {
    return this.tree.getSelectedItems()
  }

  isLeafItem({ type }: ServiceBrowserItem): boolean {
    return this.rule.leafTypes.includes(type)
  }

  isServiceTypeSupported(type: string): boolean {
    return this.rule.isServiceTypeSupported(type)
  }

  /** Owners can replace this. */
  _onTreeClick(..._click: ClickArguments): void {}

  private clear(): void {
    this.#listController.abort()
    this.#listController = new AbortController()
    this.#pendingFolders.clear()
    this.#model.empty()
    this.shelter.hide()
    this.attached('nothingNode').textContent = ''
  }

  private loadList(url: string): Promise<void> {
    this.clear()
    const { signal } = this.#listController
    this.shelter.show()
    return new Promise((resolve, reject) => {
      this.#cancelSetUrl = () => reject(new DOMException('Another URL is being listed.', 'AbortError'))
      withSignIn(url, signal, () => this.listItems(url, signal)).then(
        () => {
          if (!signal.aborted) this.finish()
          resolve()
        },
        (failure) => {
          if (!signal.aborted) {
            this.shelter.hide()
            this.emit('error', kestoNls.basicServiceBrowser.invalidUrlTip)
          }
          reject(failure)
        },
      )
    })
  }

  private finish(): void {
    this.shelter.hide()
    const leaves = this.tree.getAllLeafTreeNodeWidgets()
    if (leaves.length === 1) this.tree.selectNodeWidget(leaves[0]!)
    const isEmpty = !this.#model.getChildren(this.#model.root).length
    this.attached('nothingNode').textContent = isEmpty ? kestoNls.basicServiceBrowser.nothing : ''
  }

  private async listItems(url: string, signal: AbortSignal): Promise<void> {
    const { root } = this.#model
    if (isServicesRoot(url)) await this.listDirectory(url, signal)
    else if (this.rule.isUrlContainsServiceType(url)) {
      const items = await this.readChildren(url)
      const found = items.length ? items : [await this.rule.getItem(url)]
      for (const item of found) if (item) this.add(item, root, signal)
    } else for (const item of await this.readFolder(url)) this.add(item, root, signal)
  }

  /** Folders appear first, before it is known which services they contain. Empty ones are removed again. */
  private async listDirectory(url: string, signal: AbortSignal): Promise<void> {
    const { folders, services } = await this.loadDirectory(url)
    if (signal.aborted) return
    const { root } = this.#model
    const folderLoads = (folders ?? []).map((name) => {
      const folder = this.add({ name, type: 'folder', url: `${url}/${name}` }, root, signal)!
      const loading = this.loadItems(folder, signal)
      this.#pendingFolders.set(folder, loading)
      return this.removeIfEmpty(folder, loading)
    })
    const urls = this.getServiceUrls(services, url)
    let failure: unknown
    const serviceLoad = readItems(this.rule, urls, (item) => this.add(item, root, signal))
    const allLoads = [...folderLoads, serviceLoad.catch((error) => (failure = error))]
    await settleWithin(timeout, allLoads)
    if (!signal.aborted) this.showPartialList()
    await Promise.all(allLoads)
    if (failure && !this.#model.getChildren(root).length) throw failure
  }

  private showPartialList(): void {
    if (!this.#model.getChildren(this.#model.root).length) return
    this.shelter.hide()
    this.attached('nothingNode').textContent = kestoNls.basicServiceBrowser.late
  }

  /** Removes an empty folder. One that can't be read stays, and is requested again when the user opens it. */
  private async removeIfEmpty(folder: ServiceBrowserItem, loading: Promise<void>): Promise<void> {
    try {
      await loading
      if (!this.#model.getChildren(folder).length) this.#model.remove(folder.id)
    } catch (error) {
      logFailure(folder.url!, error)
    }
    this.#pendingFolders.delete(folder)
  }

  private async openItem(item: ServiceBrowserItem, signal: AbortSignal): Promise<void> {
    try {
      await withSignIn(item.url!, signal, () => this.loadItems(item, signal))
    } catch (failure) {
      throw needsSignIn(failure) ? new Error(kestoNls.basicServiceBrowser.signIn) : getOriginalError(failure)
    }
  }

  /** Loads the items in an item, and adds them. */
  private async loadItems(item: ServiceBrowserItem, signal: AbortSignal): Promise<void> {
    const pending = this.#pendingFolders.get(item)
    if (pending) return pending
    item.checking = true
    try {
      const loading = item.type === 'folder' ? this.readFolder(item.url!) : this.readChildren(item.url!)
      for (const child of await loading) this.add(child, item, signal)
    } finally {
      item.checking = false
      item.checked = true
    }
  }

  private async readFolder(url: string) {
    const { services } = await this.loadDirectory(url)
    return readItems(this.rule, this.getServiceUrls(services, servicesRootOf(url)))
  }

  private async readChildren(url: string) {
    return readItems(this.rule, await this.rule.getSubItemUrls(url))
  }

  private async loadDirectory(url: string): Promise<Directory> {
    try {
      return (await this.rule.getRestInfo(url)) as Directory
    } catch (error) {
      console.error(error)
      throw { errorCode: 'NETWORK_ERROR', error }
    }
  }

  private getServiceUrls(services: Directory['services'], rootUrl: string): string[] {
    return (services ?? [])
      .filter(({ type }) => this.isServiceTypeSupported(type))
      .map(({ name, type }) => `${rootUrl}/${name}/${type}`)
  }

  /** Does nothing if the list is no longer needed. */
  private add(
    item: Omit<ServiceBrowserItem, 'id'>,
    parent: ServiceBrowserItem,
    signal: AbortSignal,
  ): ServiceBrowserItem | undefined {
    if (signal.aborted || !this.#model.get(parent.id)) return undefined
    this.#lastId += 1
    const added = { ...item, id: String(this.#lastId), parent: parent.id }
    this.#model.add(added)
    return added
  }
}

interface Directory extends RestInfo {
  folders?: string[] | null
  services?: { name: string; type: string }[] | null
}

/**
 * Reads what the user wants to see, and asks to sign in if necessary. Throws the original error if the user declines.
 */
async function withSignIn(url: string, signal: AbortSignal, load: () => Promise<void>): Promise<void> {
  try {
    await load()
  } catch (failure) {
    if (!needsSignIn(failure) || signal.aborted) throw failure
    // If the user who is signed in has no access, another one may.
    const failedToken = kernel.id.findCredential(url)?.token
    const isSignedIn = await kernel.id.getCredential(url, { failedToken }).catch(() => false)
    if (!isSignedIn) throw failure
    await load()
  }
}

function iconOf(rule: ServiceBrowserRule, item: ServiceBrowserItem, isOpen: boolean): string {
  const isFolder = item.type === 'folder' || rule.isServiceTypeSupported(item.type)
  const defaultIcon = isFolder ? `folder_${isOpen ? 'open' : 'close'}_default.png` : ''
  const name =
    rule.getIconImageName(item as Parameters<typeof rule.getIconImageName>[0], isOpen) || defaultIcon
  return name && `kesto/css/images/${name}`
}
