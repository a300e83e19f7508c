import Basemap from 'corvane/controls/Basemap'
import BasemapGallery, { type BasemapGalleryOptions } from 'corvane/controls/BasemapGallery'
import BasemapLayer from 'corvane/controls/BasemapLayer'
import { substitute } from 'corvane/lang'
import BaseWidget from 'kesto/BaseWidget'
import Message from 'kesto/controls/Message'
import PanelManager from 'kesto/PanelManager'
import portalUrlUtils from 'kesto/portalUrlUtils'
import portalUtils from 'kesto/portalUtils'
import { loadingTexts } from 'toolkit/Loading'
import make from 'toolkit/make'
import withTimeout from 'toolkit/withTimeout'
import type texts from './nls/strings.json'
import utils, { type BasemapRecord } from './utils'

interface Config extends Record<string, unknown> {
  basemapGallery?: Omit<BasemapGalleryOptions, 'basemaps'> & { basemaps?: BasemapRecord[] }
}

/** Milliseconds that the basemaps wait for the portal's description. */
const timeout = 5000

/** Lets the user switch the basemap. */
export default class Widget extends BaseWidget<typeof texts> {
  static override baseClass = 'kesto-widget-basemapgallery'

  declare config: Config
  basemapGallery: BasemapGallery | null = null

  override startup(): void {
    super.startup()
    const retryButton = this.attached('retryBtn')
    retryButton.textContent = loadingTexts.tryAgain
    this.listen(retryButton, 'click', () => {
      this.attached('basemapGalleryDiv').focus()
      this.showMissing([])
      void this.initBasemaps()
    })
    void this.initBasemaps()
  }

  override onOpen(): void {
    this.resize()
  }

  initBasemaps(): Promise<void> {
    const { basemaps: configured, ...options } = this.config.basemapGallery ?? {}
    const { portalUrl = '' } = this.appConfig
    const missing: string[] = []
    const loadData = () =>
      Promise.all([
        configured?.length
          ? configured
          : utils._loadPortalBaseMaps(portalUrl, this.map.spatialReference, (title) => missing.push(title)),
        this.findBingKey(portalUrl),
      ])
    return this.load(
      loadData,
      ([basemaps, bingMapsKey]) => {
        this.createGallery(options, basemaps, bingMapsKey)
        this.showMissing(missing)
      },
      this.attached('basemapGalleryDiv'),
    )
  }

  /** The portal's key for Bing basemaps. If the portal doesn't respond, the other basemaps are still available. */
  private async findBingKey(portalUrl: string): Promise<string | undefined> {
    try {
      const self = await withTimeout(timeout, portalUtils.getPortalSelfInfo(portalUrl))
      return self['bingKey'] as string | undefined
    } catch (error) {
      console.warn(error)
      return undefined
    }
  }

  private showMissing(titles: string[]): void {
    const text = substitute({ titles: titles.join(', ') }, this.nls.missing)
    this.attached('missingText').textContent = titles.length ? text : ''
    this.attached('missingDiv').hidden = !titles.length
  }

  private createGallery(options: object, basemaps: BasemapRecord[], bingMapsKey?: string): void {
    const { map } = this
    const { portalUrl } = this.appConfig
    const records = basemaps.filter(
      (basemap) =>
        basemap.title &&
        (bingMapsKey || !utils.isBingMap(basemap)) &&
        // Records that were written by hand may lack the coordinate system.
        (!basemap.spatialReference?.wkid ||
          utils.isSameReference(map.spatialReference, basemap.spatialReference)),
    )
    const webMapBasemap = this._getWebmapBasemap()
    if (!records.some((record) => utils.compareSameBasemapByOrder(record, webMapBasemap)))
      records.push(webMapBasemap)
    const currentIndex = records.findIndex((record) =>
      utils.compareSameBasemap(record, this.getCurrentBasemap()),
    )

    this.basemapGallery?.destroy()
    const gallery = new BasemapGallery(
      {
        ...options,
        map,
        ...(portalUrl && { portalUrl }),
        basemaps: records.map((record) => this.toBasemap(record)),
        showOrluneBasemaps: false,
        bingMapsKey,
      },
      this.attached('basemapGalleryDiv').appendChild(make('div')),
    )
    this.basemapGallery = this.own(gallery)
    gallery.startup()
    gallery.markSelected(gallery.basemaps[currentIndex] ?? null)
    gallery.on('load', () => this._responsive())
    gallery.on('selection-change', () => this.selectionChange())
    gallery.on('error', (message) => {
      // The basemap that failed is still the selected one at this point.
      const title = gallery.getSelected()?.title
      const text = message.replace(/^[\w.]+: /, '')
      new Message({ title, text: text.charAt(0).toUpperCase() + text.slice(1) })
    })
  }

  /** The current basemap. The user may have selected it before the widget was created again. */
  private getCurrentBasemap(): BasemapRecord {
    const layers = this.map.layers.filter((layer) => layer._basemapGalleryLayerType)
    return { layers: layers.map(({ url }) => ({ url: url ?? undefined })) }
  }

  private toBasemap({ title, thumbnailUrl, layers = [] }: BasemapRecord): Basemap {
    return new Basemap({
      title,
      thumbnailUrl: utils.getThumbnail(thumbnailUrl, this.folderUrl),
      layers: layers.map((layer) => new BasemapLayer(layer)),
    })
  }

  _getWebmapBasemap(): BasemapRecord {
    const { item, itemData } = this.map.itemInfo!
    const { title, baseMapLayers: layers } = itemData.baseMap ?? {}
    const itemUrl = portalUrlUtils.getItemUrl(this.appConfig.portalUrl ?? '', item.id ?? '')
    return {
      title,
      thumbnailUrl: item['thumbnail'] ? `${itemUrl}/info/${item['thumbnail']}` : null,
      layers: layers as BasemapRecord['layers'],
      spatialReference: this.map.spatialReference,
    }
  }

  /** If the panel covers the map, closes it, so that the user can see the new basemap. */
  selectionChange(): void {
    if (this.isOnScreen) void PanelManager.getInstance().closePanel(`${this.id}_panel`)
  }

  override resize(): void {
    this._responsive()
  }

  /** Fits in as many columns as possible, and distributes the remaining width among them. */
  _responsive(): void {
    const width = this.attached('basemapGalleryDiv').clientWidth
    const columns = Math.floor(width / 105)
    if (!columns) return
    const extra = Math.floor((width % 105) / columns)
    for (const node of this.domNode.querySelectorAll<HTMLElement>('.corvaneBasemapGalleryNode'))
      node.style.width = `${85 + extra}px`
  }
}
