import Basemap from 'corvane/controls/Basemap'
import BasemapGallery, { type BasemapGalleryOptions } from 'corvane/controls/BasemapGallery'
import BasemapLayer from 'corvane/controls/BasemapLayer'
import BaseWidget from 'kesto/BaseWidget'
import Message from 'kesto/controls/Message'
import PanelManager from 'kesto/PanelManager'
import portalUrlUtils from 'kesto/portalUrlUtils'
import portalUtils from 'kesto/portalUtils'
import make from 'toolkit/make'
import utils, { type BasemapRecord } from './utils'

interface Config extends Record<string, unknown> {
  basemapGallery?: Omit<BasemapGalleryOptions, 'basemaps'> & { basemaps?: BasemapRecord[] }
}

/** Lets the user choose the map's ground. */
export default class Widget extends BaseWidget {
  static override baseClass = 'kesto-widget-basemapgallery'

  declare config: Config
  basemapGallery: BasemapGallery | null = null
  #isLoading = false

  override startup(): void {
    super.startup()
    void this.initBasemaps()
  }

  /** A portal that could not be reached is asked again. */
  override onOpen(): void {
    void this.initBasemaps()
    this.resize()
  }

  async initBasemaps(): Promise<void> {
    if (this.#isLoading || this.basemapGallery) return
    this.#isLoading = true
    const place = this.attached('basemapGalleryDiv')
    const { basemaps: configured, ...options } = this.config.basemapGallery ?? {}
    const { portalUrl = '' } = this.appConfig
    try {
      const [basemaps, self] = await Promise.all([
        configured?.length ? configured : utils._loadPortalBaseMaps(portalUrl, this.map.spatialReference),
        portalUtils.getPortalSelfInfo(portalUrl),
      ])
      if (this.destroyed) return
      place.replaceChildren()
      this.build(options, basemaps, self['bingKey'] as string | undefined)
    } catch (error) {
      console.error('The base maps of the portal could not be read.', error)
      place.textContent = (error as Error).message
    } finally {
      this.#isLoading = false
    }
  }

  private build(options: object, basemaps: BasemapRecord[], bingMapsKey?: string): void {
    const { map } = this
    const { portalUrl } = this.appConfig
    const records = basemaps.filter(
      (basemap) =>
        basemap.title &&
        (bingMapsKey || !utils.isBingMap(basemap)) &&
        // Whoever writes a record by hand may leave its system out.
        (!basemap.spatialReference?.wkid ||
          utils.isSameReference(map.spatialReference, basemap.spatialReference)),
    )
    const own = this._getWebmapBasemap()
    if (!records.some((record) => utils.compareSameBasemapByOrder(record, own))) records.push(own)
    const current = records.findIndex((record) => utils.compareSameBasemap(record, this.shown()))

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
    gallery.markSelected(gallery.basemaps[current] ?? null)
    gallery.on('load', () => this._responsive())
    gallery.on('selection-change', () => this.selectionChange())
    gallery.on('error', (message) => new Message({ message: message.replace(/^[\w.]+: /, '') }))
  }

  /** What lies on the map now, which the user may have chosen before the widget was made anew. */
  private shown(): BasemapRecord {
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

  /** On the screen, the panel lies over the map that the user now wants to see. */
  selectionChange(): void {
    if (this.isOnScreen) void PanelManager.getInstance().closePanel(`${this.id}_panel`)
  }

  override resize(): void {
    this._responsive()
  }

  /** As many columns as fit, which share the room that is left. */
  _responsive(): void {
    const width = this.attached('basemapGalleryDiv').clientWidth
    const columns = Math.floor(width / 105)
    if (!columns) return
    const extra = Math.floor((width % 105) / columns)
    for (const node of this.domNode.querySelectorAll<HTMLElement>('.corvaneBasemapGalleryNode'))
      node.style.width = `${85 + extra}px`
  }
}
