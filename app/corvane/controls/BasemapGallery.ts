import '../css/BasemapGallery.css'
import { toElement } from 'toolkit/template'
import type CorvaneMap from '../map'
import sharingUrl from '../orlune/sharingUrl'
import Basemap, { type BasemapOptions } from './Basemap'
import BasemapSwitch from './basemaps/BasemapSwitch'
import findBasemaps, { type GroupQuery } from './basemaps/findBasemaps'
import transparent from './images/transparent.gif'

export interface BasemapGalleryOptions {
  map?: CorvaneMap | null
  basemaps?: Basemap[]
  /** If false, the portal's own basemaps aren't added. */
  showOrluneBasemaps?: boolean
  bingMapsKey?: string
  portalUrl?: string
  /** IDs of the map's layers that form the current basemap, and of those that it shows above all other layers. */
  basemapIds?: string[]
  referenceIds?: string[]
  basemapsGroup?: GroupQuery | null
}

let count = 0

/** Basemaps to select from. They are only displayed if a `node` is given. */
export default class BasemapGallery extends BasemapSwitch {
  override readonly declaredClass = 'corvane.controls.BasemapGallery'
  basemaps: Basemap[]
  /** The portal's sharing URL. */
  orluneUrl: string
  /** Whether all basemaps are known. */
  loaded = false
  #selected: Basemap | null = null
  /** The basemap that the map still shows while another one is loading. */
  #previous: Basemap | null = null
  #hasDisplay: boolean
  /** Counts selections, so that late responses for an earlier one can be ignored. */
  #selectionCount = 0

  constructor(options: BasemapGalleryOptions, node?: HTMLElement | string | null) {
    super({ template: '<div class="corvaneBasemapGallery"></div>' }, node)
    this.#hasDisplay = !!node
    this.map = options.map!
    if (!options.map) console.error(`${this.declaredClass}: Unable to find the 'map' property in parameters`)
    this.basemaps = [...(options.basemaps ?? [])]
    this.bingMapsKey = options.bingMapsKey || undefined
    this.orluneUrl = sharingUrl(options.portalUrl)
    for (const basemap of this.basemaps) this.#addDefaults(basemap)
    for (const id of options.basemapIds ?? []) this.setLayerType(options.map?.getLayer(id), 'basemap')
    for (const id of options.referenceIds ?? []) this.setLayerType(options.map?.getLayer(id), 'reference')

    const { basemapsGroup: group } = options
    if (group?.id || (group?.owner && group.title)) void this._findCustomBasemapsGroup(group)
    else if (options.showOrluneBasemaps !== false) void this._findCustomBasemapsGroup(null)
    // Give the caller a chance to add event listeners.
    else queueMicrotask(() => this._finishStartup())
  }

  get(id: string): Basemap | undefined {
    return this.basemaps.find((basemap) => basemap.id === id)
  }

  getSelected(): Basemap | null {
    return this.#selected
  }

  /** Switches the map to a basemap. Resolves when the map shows it, or after an error was reported. */
  async select(id: string): Promise<void> {
    const basemap = this.get(id)
    if (!basemap) return
    const selectionId = ++this.#selectionCount
    if (!this.isSelecting) this.#previous = this.#selected
    this.isSelecting = true
    this.markSelected(basemap)
    const isDone = await this.#show(basemap, () => selectionId === this.#selectionCount)
    if (selectionId !== this.#selectionCount) return
    this.isSelecting = false
    this.markSelected(isDone ? basemap : this.#previous)
  }

  async #show(basemap: Basemap, isCurrent: () => boolean): Promise<boolean> {
    // A basemap from a portal reports by itself why it has no layers.
    const layers = await Promise.resolve(basemap.getLayers(this.orluneUrl)).catch(() => [])
    try {
      if (layers.length) return await this._getServiceInfos(basemap, layers, isCurrent)
      if (basemap.layers) basemap.reportNoAccess()
    } catch (error) {
      console.error(error)
      if (isCurrent()) basemap.reportNoAccess()
    }
    return false
  }

  /** Shows a basemap as selected, without changing the map. */
  markSelected(basemap: Basemap | null): void {
    this.#selected = basemap
    for (const node of this.domNode.querySelectorAll('.corvaneBasemapGalleryNode')) {
      const isSelected = !!basemap && node.id === getNodeId(basemap)
      node.classList.toggle('corvaneBasemapGallerySelectedNode', isSelected)
      node.querySelector('a')!.ariaCurrent = String(isSelected)
      node.ariaBusy = String(isSelected && this.isSelecting)
    }
  }

  #addDefaults(basemap: Basemap): void {
    basemap.id ||= this._getUniqueId()
    basemap.basemapGallery ??= this
    for (const layer of basemap.layers ?? []) {
      layer.opacity = layer.opacity! >= 0 ? layer.opacity : 1
      layer.visibility = true
    }
  }

  _getUniqueId(): string {
    let id: string
    do id = `basemap_${count++}`
    while (this.get(id))
    return id
  }

  /** Adds the basemaps of a group, or the portal's own if no group is given, before those from the options. */
  async _findCustomBasemapsGroup(group: GroupQuery | null): Promise<void> {
    try {
      this._handleOrluneBasemapsResponse(
        await findBasemaps(this.orluneUrl, { group, withBing: !!this.bingMapsKey }),
      )
    } catch (error) {
      console.warn(error)
      this.reportError('could not find group for basemaps.')
    }
    // If that failed, the basemaps from the options can still be selected.
    this._finishStartup()
  }

  _handleOrluneBasemapsResponse(items: BasemapOptions[]): void {
    this.basemaps.unshift(
      ...items.map((options) => new Basemap({ ...options, id: this._getUniqueId() }, this)),
    )
  }

  _finishStartup(): void {
    if (this.destroyed) return
    this.loaded = true
    if (this.#hasDisplay)
      this.domNode.replaceChildren(...this.basemaps.map((basemap) => this.#createNode(basemap)))
    this.markSelected(this.#selected)
    this.emit('load', {})
  }

  #createNode(basemap: Basemap): HTMLElement {
    const node = toElement(`
      <div class="corvaneBasemapGalleryNode">
        <a href="#"><img class="corvaneBasemapGalleryThumbnail" draggable="false"></a>
        <div class="corvaneBasemapGalleryLabelContainer" aria-hidden="true"><span></span></div>
      </div>`)
    const { title, thumbnailUrl } = basemap
    node.id = getNodeId(basemap)
    const image = node.querySelector('img')!
    Object.assign(image, { src: thumbnailUrl || transparent, alt: title, title })
    image.addEventListener('error', () => (image.src = transparent), { once: true })
    node.querySelector('span')!.textContent = title
    node.addEventListener('click', (event) => {
      event.preventDefault()
      void this.select(basemap.id)
    })
    return node
  }
}

const getNodeId = ({ id }: Basemap) => `galleryNode_${id}`
