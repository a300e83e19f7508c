/*
 * Works out which entries of a layer's menu can be used at the moment, and performs the one that
 * is clicked. PopupMenu keeps one instance per row and calls getDeniedItems at each opening, so
 * the answer follows the layer's current position and its service. onPopupMenuClick maps the
 * clicked key to an action and tells the caller whether the menu may close. Zooming and opening
 * the table go on after it returns, so they handle their own errors.
 */
import goTo from 'corvane/map/goTo'
import type { WidgetElement } from 'kesto/AppConfig'
import type BaseWidget from 'kesto/BaseWidget'
import type { DropMenuItem } from 'kesto/controls/DropMenu'
import Message from 'kesto/controls/Message'
import type LayerInfo from 'kesto/LayerInfos/LayerInfo'
import type { DeniedItem } from './deniedItems'
import type LayerListView from './LayerListView'
import { getMenuItems } from './menuItems'
import type texts from './nls/strings.json'

export interface MenuClick {
  itemKey: string
  extraData?: Record<string, unknown>
  layerListWidget: BaseWidget<typeof texts>
  layerListView: LayerListView
}

/** Milliseconds that a menu waits for a service's information about its layer. */
const timeout = 2000

/** Finds out which items a layer's menu offers at the moment, and carries them out. */
export default class PopupMenuInfo {
  static async create(
    layerInfo: LayerInfo,
    layerListWidget: BaseWidget<typeof texts>,
  ): Promise<PopupMenuInfo> {
    return new PopupMenuInfo(layerInfo, layerListWidget)
  }

  constructor(
    private readonly layerInfo: LayerInfo,
    private readonly widget: BaseWidget<typeof texts>,
  ) {}

  getDisplayItems(): DropMenuItem[] {
    return getMenuItems(this.layerInfo, this.widget.nls, this.widget.appConfig.portalUrl)
  }

  /**
   * The checks run side by side, so a slow service delays the menu by about one timeout, not by
   * the sum of three.
   */
  async getDeniedItems(): Promise<DeniedItem[]> {
    const { layerInfo } = this
    const keys = this.getDisplayItems().map(({ key }) => key)
    // An item that this layer's type doesn't offer is not checked. It still ends up in the denied
    // list, but denyItems finds no node for its key and skips it.
    const checkItem = <T>(key: string, check: () => Promise<T>) =>
      keys.includes(key) ? resultOrNull(check()) : null
    const [hasExtent, template, tableInfo] = await Promise.all([
      checkItem('zoomto', () => this.hasExtent()),
      checkItem('controlPopup', () => layerInfo.loadInfoTemplate()),
      this.attributeTable ? checkItem('table', () => layerInfo.getSupportTableInfo()) : null,
    ])
    // A late, failed or skipped check gives null here, which counts as not supported.
    const canOpenTable =
      tableInfo?.isSupportedLayer && tableInfo.isSupportQuery && !tableInfo.otherReasonCanNotSupport
    // Keys that are missing here, such as "transparency" and "url", are not denied by this method.
    const available: Record<string, boolean> = {
      zoomto: !!hasExtent,
      controlPopup: !!template,
      moveup: !layerInfo.isFirst,
      movedown: !layerInfo.isLast,
      table: !!canOpenTable,
    }
    const denied = Object.keys(available).filter((key) => !available[key])
    // Without a visible attribute table in the application, "table" disappears. If there is one
    // but the layer can't be queried, the item stays and is disabled.
    return denied.map((key) => {
      const isMissing = key === 'table' && !this.attributeTable
      return { key, denyType: isMissing ? 'hidden' : 'disable' }
    })
  }

  /**
   * The slider reports transparency, but the layer takes opacity: a newTransValue of 0.3 sets an
   * opacity of 0.7. That event must not close the menu, because it also fires while the slider is
   * being dragged.
   */
  onPopupMenuClick({ itemKey, extraData, layerListView }: MenuClick): { closeMenu: boolean } {
    const { layerInfo } = this
    if (itemKey === 'zoomto') void this.zoomTo()
    else if (itemKey === 'controlPopup') this.togglePopup()
    else if (itemKey === 'moveup') layerListView.moveUpLayer(layerInfo.id)
    else if (itemKey === 'movedown') layerListView.moveDownLayer(layerInfo.id)
    else if (itemKey === 'table') void this.openTable()
    else if (itemKey === 'transparencyChanged') layerInfo.setOpacity(1 - Number(extraData?.['newTransValue']))
    // The item "url" consists of links, which the browser opens.
    return { closeMenu: itemKey !== 'transparencyChanged' }
  }

  /** Most layers know their extent. Avoid requesting it, because a service may have to project it. */
  private async hasExtent(): Promise<boolean> {
    const { layerObject, originOperLayer } = this.layerInfo
    if (originOperLayer.mapService || ('fullExtent' in layerObject && layerObject.fullExtent)) return true
    // Null and an empty array both mean that there is no extent. The shortcut above can answer
    // true for a layer whose extent then turns out to be missing, and zoomTo reports that case.
    return !!(await this.layerInfo.getExtent())?.length
  }

  private async zoomTo(): Promise<void> {
    try {
      const [extent] = (await this.layerInfo.getExtent()) ?? []
      // Thrown so that a missing extent ends in the same message as a failed request.
      if (!extent) throw new Error(`Layer "${this.layerInfo.id}" has no extent.`)
      // The user may have closed the widget while the extent was loading. The map then stays where
      // it is.
      if (this.widget.state !== 'closed') await goTo(this.widget.map, extent)
    } catch (error) {
      if (this.widget.destroyed) return
      console.error(error)
      new Message({ text: this.widget.nls.noExtent })
    }
  }

  /**
   * The item's label isn't touched here. PopupMenu sets it from enablePopup the next time the menu
   * opens.
   */
  private togglePopup(): void {
    if (this.layerInfo.controlPopupInfo.enablePopup) this.layerInfo.disablePopup()
    else this.layerInfo.enablePopup()
  }

  /** The application's attribute table, if it has one. */
  private get attributeTable(): WidgetElement | undefined {
    const tables = this.widget.appConfig.getConfigElementsByName('AttributeTable') as WidgetElement[]
    // A widget without a "visible" setting counts as visible.
    return tables.find(({ visible }) => visible !== false)
  }

  private async openTable(): Promise<void> {
    const { layerInfo, widget, attributeTable } = this
    if (!attributeTable) return
    try {
      // The layer is published only once the table widget is open. If opening fails, nothing is
      // published.
      await widget.openWidgetById(attributeTable.id)
      widget.publishData({ target: 'AttributeTable', layer: layerInfo, url: layerInfo.getUrl() })
    } catch (error) {
      console.error(error)
    }
  }
}

/** Resolves to null if the response is late or an error. */
function resultOrNull<T>(response: Promise<T>): Promise<T | null> {
  // The request itself isn't cancelled. An answer after 2500 ms is ignored, since null was
  // returned at 2000 ms, and the item stays disabled until the next opening asks again.
  const timedOut = new Promise<null>((resolve) => setTimeout(() => resolve(null), timeout))
  return Promise.race([response, timedOut]).catch((error) => {
    console.error(error)
    return null
  })
}
