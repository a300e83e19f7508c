import kernel from 'corvane/kernel'
import Control from 'toolkit/Control'
import settleWithin from 'toolkit/settleWithin'
import type ServiceBrowserRule from '../ServiceBrowserRule'
import type { RestInfo } from '../ServiceBrowserRule'
import { applyWidgetOptions, type WidgetOptions } from '../utils/widgetOptions'
import Tree, { type CheckTreeItem, type TreeNode } from './_Tree'
import LoadingShelter from './LoadingShelter'
import { isServicesRoot, readServiceAddress, servicesRootOf } from './serviceBrowser/addresses'
import readItems, { isRefused, logFailure, reasonOf } from './serviceBrowser/readItems'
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

export interface ChosenItem {
  name: string
  url?: string
  definition?: RestInfo
}

type Node = TreeNode<ServiceBrowserItem>
type ClickArguments = [item: ServiceBrowserItem, node: Node, event: Event]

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
const patience = 1000

/**
 * Lists a services directory, level by level, to select from it. A rule defines what counts as a service, what it
 * contains, and what can be selected.
 */
export default class BasicServiceBrowser extends Control<{
  'tree-open': [item: ServiceBrowserItem, node: Node]
  'tree-click': ClickArguments
  error: string
}> {
  url: string
  readonly multiple: boolean
  readonly rule: ServiceBrowserRule
  readonly tree: Tree<ServiceBrowserItem>
  readonly shelter = new LoadingShelter({ hidden: true })
  #model = new TreeModel<ServiceBrowserItem>({ id: 'root', name: 'Services Root', type: 'root' })
  #count = 0
  /** Aborted when the current list is no longer needed. */
  #listing = new AbortController()
  /** Rejects the promise of the current `setUrl`. */
  #cancel = () => {}
  /** Folders that load together with their directory. */
  #folders = new Map<ServiceBrowserItem, Promise<void>>()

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
          loadChildren: (item, signal) => this.open(item, signal),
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
        this.#listing.abort()
        this.#cancel()
      },
    })
    if (this.url) void this.setUrl(this.url)
  }

  /**
   * Lists what is at a URL. The promise resolves when the list is complete. It rejects without a reason if the URL
   * can't be that of a services directory, and with an `AbortError` if another URL replaces it.
   */
  setUrl(url: string): Promise<void> {
    this.#cancel()
    const address = readServiceAddress(url)
    const promise = address ? this.show(address) : Promise.reject()
    // Owners that only listen to "error" don't handle the rejection.
    promise.catch(() => {})
    return promise
  }

  reset(): void {
    this.url = ''
    this.clear()
  }

  getSelectedItems(): ChosenItem[] {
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
    this.#listing.abort()
    this.#listing = new AbortController()
    this.#folders.clear()
    this.#model.empty()
    this.shelter.hide()
    this.attached('nothingNode').textContent = ''
  }

  private show(address: string): Promise<void> {
    this.clear()
    const { signal } = this.#listing
    this.shelter.show()
    return new Promise((resolve, reject) => {
      this.#cancel = () => reject(new DOMException('Another URL is being listed.', 'AbortError'))
      signedIn(address, signal, () => this.list(address, signal)).then(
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

  private async list(address: string, signal: AbortSignal): Promise<void> {
    const { root } = this.#model
    if (isServicesRoot(address)) await this.listRoot(address, signal)
    else if (this.rule.isUrlContainsServiceType(address)) {
      const items = await this.readChildren(address)
      const found = items.length ? items : [await this.rule.getItem(address)]
      for (const item of found) if (item) this.add(item, root, signal)
    } else for (const item of await this.readFolder(address)) this.add(item, root, signal)
  }

  /** Folders appear first, before it is known which services they contain. Empty ones are removed again. */
  private async listRoot(address: string, signal: AbortSignal): Promise<void> {
    const { folders, services } = await this.describe(address)
    if (signal.aborted) return
    const { root } = this.#model
    const reading = (folders ?? []).map((name) => {
      const folder = this.add({ name, type: 'folder', url: `${address}/${name}` }, root, signal)!
      const isFilled = this.fill(folder, signal)
      this.#folders.set(folder, isFilled)
      return this.judgeFolder(folder, isFilled)
    })
    const addresses = this.addressesOf(services, address)
    let failure: unknown
    const isRead = readItems(this.rule, addresses, (item) => this.add(item, root, signal))
    const all = [...reading, isRead.catch((error) => (failure = error))]
    await settleWithin(patience, all)
    if (!signal.aborted) this.uncover()
    await Promise.all(all)
    if (failure && !this.#model.getChildren(root).length) throw failure
  }

  private uncover(): void {
    if (!this.#model.getChildren(this.#model.root).length) return
    this.shelter.hide()
    this.attached('nothingNode').textContent = kestoNls.basicServiceBrowser.late
  }

  /** Removes an empty folder. One that can't be read stays, and is requested again when the user opens it. */
  private async judgeFolder(folder: ServiceBrowserItem, isFilled: Promise<void>): Promise<void> {
    try {
      await isFilled
      if (!this.#model.getChildren(folder).length) this.#model.remove(folder.id)
    } catch (error) {
      logFailure(folder.url!, error)
    }
    this.#folders.delete(folder)
  }

  private async open(item: ServiceBrowserItem, signal: AbortSignal): Promise<void> {
    try {
      await signedIn(item.url!, signal, () => this.fill(item, signal))
    } catch (failure) {
      throw isRefused(failure) ? new Error(kestoNls.basicServiceBrowser.signIn) : reasonOf(failure)
    }
  }

  /** Loads the items in an item, and adds them. */
  private async fill(item: ServiceBrowserItem, signal: AbortSignal): Promise<void> {
    const underWay = this.#folders.get(item)
    if (underWay) return underWay
    item.checking = true
    try {
      const read = item.type === 'folder' ? this.readFolder(item.url!) : this.readChildren(item.url!)
      for (const child of await read) this.add(child, item, signal)
    } finally {
      item.checking = false
      item.checked = true
    }
  }

  private async readFolder(address: string) {
    const { services } = await this.describe(address)
    return readItems(this.rule, this.addressesOf(services, servicesRootOf(address)))
  }

  private async readChildren(address: string) {
    return readItems(this.rule, await this.rule.getSubItemUrls(address))
  }

  private async describe(address: string): Promise<Directory> {
    try {
      return (await this.rule.getRestInfo(address)) as Directory
    } catch (error) {
      console.error(error)
      throw { errorCode: 'NETWORK_ERROR', error }
    }
  }

  private addressesOf(services: Directory['services'], root: string): string[] {
    return (services ?? [])
      .filter(({ type }) => this.isServiceTypeSupported(type))
      .map(({ name, type }) => `${root}/${name}/${type}`)
  }

  /** Does nothing if the list is no longer needed. */
  private add(
    item: Omit<ServiceBrowserItem, 'id'>,
    parent: ServiceBrowserItem,
    signal: AbortSignal,
  ): ServiceBrowserItem | undefined {
    if (signal.aborted || !this.#model.get(parent.id)) return undefined
    this.#count += 1
    const added = { ...item, id: String(this.#count), parent: parent.id }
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
async function signedIn(url: string, signal: AbortSignal, read: () => Promise<void>): Promise<void> {
  try {
    await read()
  } catch (failure) {
    if (!isRefused(failure) || signal.aborted) throw failure
    // If the user who is signed in has no access, another one may.
    const failedToken = kernel.id.findCredential(url)?.token
    const isSignedIn = await kernel.id.getCredential(url, { failedToken }).catch(() => false)
    if (!isSignedIn) throw failure
    await read()
  }
}

function iconOf(rule: ServiceBrowserRule, item: ServiceBrowserItem, isOpen: boolean): string {
  const isFolder = item.type === 'folder' || rule.isServiceTypeSupported(item.type)
  const folder = isFolder ? `folder_${isOpen ? 'open' : 'close'}_default.png` : ''
  const name = rule.getIconImageName(item as Parameters<typeof rule.getIconImageName>[0], isOpen) || folder
  return name && `kesto/css/images/${name}`
}
