import '../css/Scalebar.css'
import Control from 'toolkit/Control'
import { numberFormat } from 'toolkit/formats'
import { toElement } from 'toolkit/template'
import type Extent from '../geometry/Extent'
import { metersAcross } from '../geometry/scaleUtils'
import type Layer from '../layers/layer'
import type CorvaneMap from '../map'
import jsapi from '../nls/jsapi'
import roundLength from './scalebar/roundLength'

export interface ScalebarOptions {
  map?: CorvaneMap
  scalebarUnit?: 'english' | 'metric' | 'dual' | (string & {})
  scalebarStyle?: 'ruler' | 'line' | (string & {})
  /** The corner of the map, if no element is given. */
  attachTo?: 'top-left' | 'top-right' | 'bottom-left' | 'bottom-right'
  background?: unknown
}

const label = `
<div class="corvaneScaleLabelDiv">
  <div class="corvaneScalebarLabel corvaneScalebarLineLabel corvaneScalebarSecondNumber"></div>
</div>`
const metricLine = `<div>${label}<div class="corvaneScalebarLine corvaneScalebarMetricLine"></div></div>`
const englishLine = `<div><div class="corvaneScalebarLine corvaneScalebarEnglishLine"></div>${label}</div>`
const ruler = `
<div class="corvaneScalebarRulerBar">
  <div class="corvaneScalebarRuler">
    <div class="corvaneScalebarRulerBlock upper_firstpiece"></div>
    <div class="corvaneScalebarRulerBlock upper_secondpiece"></div>
    <div class="corvaneScalebarRulerBlock lower_firstpiece"></div>
    <div class="corvaneScalebarRulerBlock lower_secondpiece"></div>
  </div>
  <div class="scaleLabelDiv">
    <div class="corvaneScalebarLabel" style="inset-inline-start: -3%">0</div>
    <div class="corvaneScalebarLabel corvaneScalebarFirstNumber"></div>
    <div class="corvaneScalebarLabel corvaneScalebarSecondNumber"></div>
  </div>
</div>`

const metric = { long: 'km', short: 'm', shortPerLong: 1000, meters: 1000 } as const
const english = { long: 'mi', short: 'ft', shortPerLong: 5280, meters: 1609 } as const

/** Shows distances on the ground, measured at the bar's own height on the map: the scale depends on the latitude. */
export default class Scalebar extends Control {
  readonly declaredClass = 'corvane.controls.Scalebar'
  map: CorvaneMap | null
  scalebarUnit: string
  scalebarStyle: string
  background: unknown
  metricScalebar = toElement(metricLine)
  englishScalebar = toElement(englishLine)

  /** Adds the bar to the element, or else to a corner of the map. */
  constructor(options: ScalebarOptions = {}, node?: HTMLElement | string | null) {
    super({ baseClass: 'corvaneScalebarPlate' })
    const { map, attachTo = 'bottom-left' } = options
    this.map = map ?? null
    this.scalebarUnit = options.scalebarUnit ?? 'english'
    this.scalebarStyle = options.scalebarStyle ?? 'ruler'
    this.background = options.background
    const error = this.#findOptionError()
    if (error || !map) {
      console.error(error)
      return
    }

    const { domNode } = this
    const isDual = this.scalebarUnit === 'dual'
    if (!isDual && this.scalebarStyle === 'ruler')
      this.metricScalebar = this.englishScalebar = toElement(ruler)
    if (this.scalebarUnit !== 'english') domNode.append(this.metricScalebar)
    if (this.scalebarUnit !== 'metric') domNode.append(this.englishScalebar)
    domNode.classList.add('corvaneScalebar')
    if (node) this.placeAt(node)
    else {
      domNode.classList.add(`scalebar_${attachTo}`)
      this.placeAt(map.root)
    }

    this.own(map.on('pan', ({ extent }) => this.#update(extent)))
    this.own(map.on('extent-change', ({ extent }) => this.#update(extent)))
    this.own(map.on('layer-add', ({ layer }) => this.#watchLogo(layer)))
    this.own(map.on('layer-remove', () => this.#avoidLogo()))
    for (const id of map.layerIds) this.#watchLogo(map.getLayer(id)!)
    this.#avoidLogo()
    if (map.loaded) this.#update(map.extent)
    else this.own(map.once('load', () => this.#update(map.extent)))
  }

  /** "linearUnit" if the map's coordinates are projected, except for Web Mercator. */
  get mapUnit(): string {
    const { spatialReference: reference } = this.map!
    return reference.isGeographic() || reference.isWebMercator() ? 'corvaneDecimalDegrees' : 'linearUnit'
  }

  show(): void {
    this.domNode.hidden = false
    // A hidden bar has no position on the map to measure at.
    if (this.map?.loaded) this.#update(this.map.extent)
  }

  hide(): void {
    this.domNode.hidden = true
  }

  override destroy(): void {
    super.destroy()
    this.map = null
  }

  #findOptionError(): string | undefined {
    if (!this.map) return "scalebar: unable to find the 'map' property in parameters"
    if (!['english', 'metric', 'dual'].includes(this.scalebarUnit))
      return 'scalebar unit only accepts english or metric or dual'
    if (!['ruler', 'line'].includes(this.scalebarStyle)) return 'scalebar style must be ruler or line'
    return undefined
  }

  #update(extent: Extent): void {
    const { width, height, root } = this.map!
    if (!width || !height) return
    const top = this.domNode.getBoundingClientRect().top - root.getBoundingClientRect().top
    const meters = metersAcross(extent, Math.min(1, Math.max(0, top / height)))
    if (this.scalebarUnit !== 'english') drawBar(this.metricScalebar, meters, width, metric)
    if (this.scalebarUnit !== 'metric') drawBar(this.englishScalebar, meters, width, english)
  }

  #watchLogo(layer: Layer): void {
    if (!hasLogo(layer)) return
    this.own(layer.on('visibility-change', () => this.#avoidLogo()))
    this.#avoidLogo()
  }

  /** Leaves room for the logo that some basemaps show in the lower left corner. */
  #avoidLogo(): void {
    const { domNode, map } = this
    if (!map || !domNode.classList.contains('scalebar_bottom-left')) return
    const layers = map.layerIds.map((id) => map.getLayer(id)!)
    domNode.style.left = layers.some((layer) => hasLogo(layer) && layer.visible) ? '95px' : '25px'
  }
}

function hasLogo(layer: Layer): boolean {
  return layer.declaredClass === 'corvane.virtualearth.VETiledLayer'
}

function drawBar(
  bar: HTMLElement,
  meters: number,
  width: number,
  { long, short, shortPerLong, meters: metersPerUnit }: typeof metric | typeof english,
): void {
  const length = roundLength(meters / metersPerUnit, width, shortPerLong)
  bar.style.visibility = length ? '' : 'hidden'
  if (!length) return
  const { pixels, value, isShort } = length
  const unit = jsapi.widgets.scalebar[isShort ? short : long]
  bar.style.width = `${2 * Math.round(pixels)}px`
  const setText = (name: string, text: string) => {
    for (const element of bar.querySelectorAll(`.${name}`)) element.textContent = text
  }
  const { format } = numberFormat({ useGrouping: false })
  setText('corvaneScalebarFirstNumber', format(value))
  setText('corvaneScalebarSecondNumber', `${format(2 * value)}${unit}`)
}
