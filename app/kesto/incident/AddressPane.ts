import type Point from 'corvane/geometry/Point'
import { project } from 'corvane/geometry/projection'
import Graphic from 'corvane/graphic'
import type CorvaneMap from 'corvane/map'
import { whenProjectable } from 'corvane/map/reproject'
import Font from 'corvane/symbols/Font'
import TextSymbol from 'corvane/symbols/TextSymbol'
import type AddressCandidate from 'corvane/tasks/AddressCandidate'
import Locator from 'corvane/tasks/locator'
import Control from 'toolkit/Control'
import make from 'toolkit/make'
import loadPortalServices from '../loadPortalServices'
import type { IncidentTexts } from './IncidentTexts'

interface Options {
  map: CorvaneMap
  nls: IncidentTexts
  /** The geocoding service. By default, the portal's. */
  url?: string
  portalUrl?: string
}

const template = `
<div class="address" hidden>
  <h3 class="caption">\${nls.reverse_geocoded_address}</h3>
  <div dir="auto" aria-live="polite" data-attach-point="div_reversed_address"></div>
</div>`

/** How far from a location its address may be, in meters. */
const maxDistance = 100
const wgs84 = { wkid: 4326 }

/** Shows the address nearest to a location, here and on the map. */
export default class AddressPane extends Control {
  private textNode = this.attached('div_reversed_address')
  private label: Graphic | null = null

  constructor(
    private options: Options,
    node: HTMLElement,
  ) {
    super({ template, texts: options }, node)
    this.own({ remove: () => this.clear() })
  }

  clear(): void {
    this.stopLoading(this.textNode)
    this.domNode.hidden = true
    if (this.label) this.options.map.graphics.remove(this.label)
    this.label = null
  }

  showAddress(location: Point): void {
    this.clear()
    this.textNode.replaceChildren()
    this.domNode.hidden = false
    const request = () =>
      this.find(location).catch((cause) => {
        throw new Error(this.options.nls.reverse_geocoded_error, { cause })
      })
    void this.load(request, (found) => this.show(found), this.textNode)
  }

  private async find(point: Point): Promise<AddressCandidate> {
    const { spatialReference } = point
    const url = this.options.url || (await loadPortalServices(this.options.portalUrl)).geocoder
    const projected = await whenProjectable([spatialReference, wgs84], () => project(point, wgs84))
    const found = await new Locator(url!).locationToAddress(projected, maxDistance)
    found.location = project(found.location, spatialReference)
    return found
  }

  private show({ address, location }: AddressCandidate): void {
    const { Address, City, Region, Postal } = (address ?? {}) as unknown as Record<string, string>
    const town = `${City ? `${City}, ` : ''}${Region ?? ''}${Postal ? ` ${Postal}` : ''}`
    const lines = [Address, town].filter(Boolean)
    this.textNode.replaceChildren(...lines.map((textContent) => make('div', '', { textContent })))
    this.domNode.hidden = !lines.length
    if (!Address) return
    const font = new Font('18px', undefined, undefined, undefined, 'Arial')
    const symbol = new TextSymbol(Address, font, '#000000').setHaloColor('#ffffff').setHaloSize(2)
    symbol.setOffset(20, -4).setHorizontalAlignment('left')
    this.label = this.options.map.graphics.add(new Graphic(location, symbol))
  }
}
