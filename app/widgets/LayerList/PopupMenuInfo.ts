import goTo from 'corvane/map/goTo'
import type { WidgetElement } from 'kesto/AppConfig'
import type BaseWidget from 'kesto/BaseWidget'
import type { DropMenuItem } from 'kesto/controls/DropMenu'
import Message from 'kesto/controls/Message'
import type LayerInfo from 'kesto/LayerInfos/LayerInfo'
import type { DeniedItem } from './deniedItems'
import type LayerListView from './LayerListView'
import { itemsOf } from './menuItems'
import type texts from './nls/strings.json'

export interface MenuClick {
  itemKey: string
  extraData?: Record<string, unknown>
  layerListWidget: BaseWidget<typeof texts>
  layerListView: LayerListView
}

/** Milliseconds that a menu waits for a service's information about its layer. */
const patience = 2000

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
    return itemsOf(this.layerInfo, this.widget.nls, this.widget.appConfig.portalUrl)
  }

  async getDeniedItems(): Promise<DeniedItem[]> {
    const { layerInfo } = this
    const keys = this.getDisplayItems().map(({ key }) => key)
    const ask = <T>(key: string, question: () => Promise<T>) =>
      keys.includes(key) ? inTime(question()) : null
    const [hasExtent, template, table] = await Promise.all([
      ask('zoomto', () => this.hasExtent()),
      ask('controlPopup', () => layerInfo.loadInfoTemplate()),
      this.attributeTable ? ask('table', () => layerInfo.getSupportTableInfo()) : null,
    ])
    const isForTable = table?.isSupportedLayer && table.isSupportQuery && !table.otherReasonCanNotSupport
    const can: Record<string, boolean> = {
      zoomto: !!hasExtent,
      controlPopup: !!template,
      moveup: !layerInfo.isFirst,
      movedown: !layerInfo.isLast,
      table: !!isForTable,
    }
    const denied = Object.keys(can).filter((key) => !can[key])
    return denied.map((key) => {
      const isMissing = key === 'table' && !this.attributeTable
      return { key, denyType: isMissing ? 'hidden' : 'disable' }
    })
  }

  onPopupMenuClick({ itemKey, extraData, layerListView }: MenuClick): { closeMenu: boolean } {
    const { layerInfo } = this
    if (itemKey === 'zoomto') void this.zoomTo()
    else if (itemKey === 'controlPopup') this.switchPopup()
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
    return !!(await this.layerInfo.getExtent())?.length
  }

  private async zoomTo(): Promise<void> {
    try {
      const [extent] = (await this.layerInfo.getExtent()) ?? []
      if (!extent) throw new Error(`Layer "${this.layerInfo.id}" has no extent.`)
      if (this.widget.state !== 'closed') await goTo(this.widget.map, extent)
    } catch (error) {
      if (this.widget.destroyed) return
      console.error(error)
      new Message({ text: this.widget.nls.noExtent })
    }
  }

  private switchPopup(): void {
    if (this.layerInfo.controlPopupInfo.enablePopup) this.layerInfo.disablePopup()
    else this.layerInfo.enablePopup()
  }

  /** The application's attribute table, if it has one. */
  private get attributeTable(): WidgetElement | undefined {
    const tables = this.widget.appConfig.getConfigElementsByName('AttributeTable') as WidgetElement[]
    return tables.find(({ visible }) => visible !== false)
  }

  private async openTable(): Promise<void> {
    const { layerInfo, widget, attributeTable } = this
    if (!attributeTable) return
    try {
      await widget.openWidgetById(attributeTable.id)
      widget.publishData({ target: 'AttributeTable', layer: layerInfo, url: layerInfo.getUrl() })
    } catch (error) {
      console.error(error)
    }
  }
}

/** Resolves to null if the response is late or an error. */
function inTime<T>(answer: Promise<T>): Promise<T | null> {
  const late = new Promise<null>((resolve) => setTimeout(() => resolve(null), patience))
  return Promise.race([answer, late]).catch((error) => {
    console.error(error)
    return null
  })
}
