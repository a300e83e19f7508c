import '../css/Scalebar.css'
import Control from 'toolkit/Control'
import { numberFormat } from 'toolkit/formats'
import { toElement } from 'toolkit/template'
import type Extent from '../geometry/Extent'
import { metresAcross } from '../geometry/scaleUtils'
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

const metric = { long: 'km', short: 'm', shortPerLong: 1000, metres: 1000 } as const
const english = { long: 'mi', short: 'ft', shortPerLong: 5280, metres: 1609 } as const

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
    const trouble = this.#findTrouble()
    if (trouble || !map) {
      console.error(trouble)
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

    this.own(map.on('pan', ({ extent }) => this.#measure(extent)))
    this.own(map.on('extent-change', ({ extent }) => this.#measure(extent)))
    this.own(map.on('layer-add', ({ layer }) => this.#followLogo(layer)))
    this.own(map.on('layer-remove', () => this.#leaveLogo()))
    for (const id of map.layerIds) this.#followLogo(map.getLayer(id)!)
    this.#leaveLogo()
    if (map.loaded) this.#measure(map.extent)
    else this.own(map.once('load', () => this.#measure(map.extent)))
  }

  /** "linearUnit" if the map's coordinates are projected, except for Web Mercator. */
  get mapUnit(): string {
    const { spatialReference: reference } = this.map!
    return reference.isGeographic() || reference.isWebMercator() ? 'corvaneDecimalDegrees' : 'linearUnit'
  }

  show(): void {
    this.domNode.hidden = false
    // A hidden bar has no position on the map to measure at.
    if (this.map?.loaded) this.#measure(this.map.extent)
  }

  hide(): void {
    this.domNode.hidden = true
  }

  override destroy(): void {
    super.destroy()
    this.map = null
  }

  #findTrouble(): string | undefined {
    if (!this.map) return "scalebar: unable to find the 'map' property in parameters"
    if (!['english', 'metric', 'dual'].includes(this.scalebarUnit))
      return 'scalebar unit only accepts english or metric or dual'
    if (!['ruler', 'line'].includes(this.scalebarStyle)) return 'scalebar style must be ruler or line'
    return undefined
  }

  #measure(extent: Extent): void {
    const { width, height, root } = this.map!
    if (!width || !height) return
    const below = this.domNode.getBoundingClientRect().top - root.getBoundingClientRect().top
    const metres = metresAcross(extent, Math.min(1, Math.max(0, below / height)))
    if (this.scalebarUnit !== 'english') draw(this.metricScalebar, metres, width, metric)
    if (this.scalebarUnit !== 'metric') draw(this.englishScalebar, metres, width, english)
  }

  #followLogo(layer: Layer): void {
    if (!hasLogo(layer)) return
    this.own(layer.on('visibility-change', () => this.#leaveLogo()))
    this.#leaveLogo()
  }

  /** Leaves room for the logo that some basemaps show in the lower left corner. */
  #leaveLogo(): void {
    const { domNode, map } = this
    if (!map || !domNode.classList.contains('scalebar_bottom-left')) return
    const layers = map.layerIds.map((id) => map.getLayer(id)!)
    domNode.style.left = layers.some((layer) => hasLogo(layer) && layer.visible) ? '95px' : '25px'
  }
}

function hasLogo(layer: Layer): boolean {
  return layer.declaredClass === 'corvane.virtualearth.VETiledLayer'
}

function draw(
  bar: HTMLElement,
  metres: number,
  width: number,
  { long, short, shortPerLong, metres: size }: typeof metric | typeof english,
): void {
  const length = roundLength(metres / size, width, shortPerLong)
  bar.style.visibility = length ? '' : 'hidden'
  if (!length) return
  const { pixels, value, isShort } = length
  const unit = jsapi.widgets.scalebar[isShort ? short : long]
  bar.style.width = `${2 * Math.round(pixels)}px`
  const write = (name: string, text: string) => {
    for (const element of bar.querySelectorAll(`.${name}`)) element.textContent = text
  }
  const { format } = numberFormat({ useGrouping: false })
  write('corvaneScalebarFirstNumber', format(value))
  write('corvaneScalebarSecondNumber', `${format(2 * value)}${unit}`)
}
