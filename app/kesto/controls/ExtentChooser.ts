import Extent from 'corvane/geometry/Extent'
import type { ExtentJSON } from 'corvane/geometry/Geometry'
import type CorvaneMap from 'corvane/map'
import type { LevelOfDetail } from 'corvane/map'
import Control from 'toolkit/Control'
import make from 'toolkit/make'
import portalUrlUtils from '../portalUrlUtils'
import { getServices, restoreToDefaultWebMapExtent } from '../utils/geometry'
import { createWebMap } from '../utils/layers'
import { applyWidgetOptions, type WidgetOptions } from '../utils/widgetOptions'
import LoadingShelter from './LoadingShelter'
import './css/extentChooser.css'

export interface ExtentChooserOptions extends WidgetOptions {
  /** The portal that contains the web map `itemId`. */
  portalUrl?: string
  itemId?: string
  initExtent?: Extent | ExtentJSON | null
  lods?: LevelOfDetail[]
  bingMapsKey?: string
  geometryServiceURL?: string
}

interface Events {
  'map-load': CorvaneMap
  'extent-change': Extent
}

/** A small live map in which the user selects an extent. */
export default class ExtentChooser extends Control<Events> {
  declaredClass = 'kesto.controls.ExtentChooser'
  portalUrl: string
  itemId: string
  initExtent: Extent | null
  lods?: LevelOfDetail[]
  bingMapsKey: string
  geometryServiceURL?: string
  /** Null until the web map has loaded. */
  map: CorvaneMap | null = null
  shelter: LoadingShelter

  onExtentChange = this.hook<[extent: Extent]>('extent-change')

  constructor(
    {
      portalUrl = '',
      itemId = '',
      initExtent,
      lods,
      bingMapsKey = '',
      geometryServiceURL,
      ...options
    }: ExtentChooserOptions = {},
    node?: HTMLElement | string | null,
  ) {
    super({ baseClass: 'kesto-extent-chooser' }, node)
    applyWidgetOptions(this, options)
    this.portalUrl = portalUrl
    this.itemId = itemId
    this.initExtent = initExtent ? asExtent(initExtent) : null
    this.lods = lods
    this.bingMapsKey = bingMapsKey
    this.geometryServiceURL = geometryServiceURL || getServices().geometryService
    this.shelter = this.own(new LoadingShelter({ hidden: true }))
    this.shelter.placeAt(this.domNode)
    this.shelter.startup()
    this.shelter.show()
    if (portalUrl && itemId) void this.createMap()
  }

  getExtent(): Extent | undefined {
    return this.map?.extent
  }

  async setExtent(extent: Extent): Promise<unknown> {
    if (!this.map) throw 'map is null.'
    return this.map.setExtent(extent)
  }

  /** Returns to the extent of the web map's item. */
  async restoreToDefaultWebMapExtent(): Promise<unknown> {
    const { map, geometryServiceURL } = this
    const response = map?.webMapResponse as Parameters<typeof restoreToDefaultWebMapExtent>[1]
    return restoreToDefaultWebMapExtent(map!, response, geometryServiceURL)
  }

  override resize(): void {
    this.map?.resize()
  }

  private async createMap(): Promise<void> {
    const { initExtent, lods, bingMapsKey, domNode } = this
    const mapNode = make('div', 'map-container')
    domNode.append(mapNode)
    const mapOptions = { ...(initExtent && { extent: initExtent }), ...(lods && { lods }) }
    try {
      const portalUrl = portalUrlUtils.getStandardPortalUrl(this.portalUrl)
      const response = await createWebMap(portalUrl, this.itemId, mapNode, { bingMapsKey, mapOptions })
      this.own(response.map)
      if (this.destroyed) return
      this.useMap(response.map, response)
    } catch (error) {
      console.error(error)
      const text = kestoNls.mapManager.noMap
      mapNode.textContent = text.replace('${reason}', () => (error as Error).message)
      mapNode.role = 'alert'
      mapNode.classList.add('failed')
      this.shelter.hide()
    }
  }

  private useMap(map: CorvaneMap, response: object): void {
    this.map = map
    map.webMapResponse = response
    this.own(map.on('extent-change', ({ extent }) => this.onExtentChange(extent)))
    this.onExtentChange(this.initExtent ?? map.extent)
    this.shelter.hide()
    this.emit('map-load', map)
  }
}

function asExtent(extent: Extent | ExtentJSON): Extent {
  return extent instanceof Extent ? extent : new Extent(extent)
}
