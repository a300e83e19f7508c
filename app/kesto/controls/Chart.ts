import Control from 'toolkit/Control'
import make from 'toolkit/make'
import { localizeNumber } from '../utils/texts'
import axesOptions from './chart/axesOptions'
import type { ChartData, ChartPoint } from './chart/ChartData'
import ChartTip from './chart/ChartTip'
import chartColors from './chart/chartColors'
import type { Room } from './chart/drawing'
import type { Engine } from './chart/engine'
import nextPoint from './chart/nextPoint'
import pieOptions, { piePlace } from './chart/pieOptions'
import shownCategories from './chart/shownCategories'
import sliceAt from './chart/sliceAt'
import slicesOf, { type Slices } from './chart/slices'
import valuesTable from './chart/valuesTable'
import './css/chart.css'

export type { ChartData, ChartKind, ChartPoint, Series } from './chart/ChartData'

interface Events {
  /** The value that the user moved to with the mouse, a finger, or the keyboard. */
  'point-over': ChartPoint
  'point-out': object
  'point-press': ChartPoint
}

const template = `
<div class="kesto-chart">
  <div class="plot" role="application" tabindex="0" aria-description="\${keys}" data-attach-point="plot">
    <div class="length" data-attach-point="lengthNode"><div class="drawing" data-attach-point="drawing"></div></div>
  </div>
  <ul class="legend" aria-hidden="true" data-attach-point="legend"></ul>
  <div class="toolkit-only-said" data-attach-point="values"></div>
  <div class="toolkit-only-said" aria-live="polite" data-attach-point="spoken"></div>
</div>`

/** Pixels that a scrolling chart reserves for its value axis: labels take up more of the width than of the height. */
const [besideBars, besideColumns] = [40, 100]

/**
 * A column, bar, line, or pie chart that fills its container and uses the colors of the page. The user can point at
 * each value, and click it:
 *
 *     const chart = new Chart({ kind: 'bar', label: 'Trees', categories: ['Oak', 'Elm'], series: [{ name, values }] })
 *     chart.on('point-press', ({ category }) => zoomTo(category))
 */
export default class Chart extends Control<Events> {
  declaredClass = 'kesto.controls.Chart'
  onPointOver = this.hook<[point: ChartPoint]>('point-over')
  onPointOut = this.hook('point-out')
  onPointPress = this.hook<[point: ChartPoint]>('point-press')

  private plot = this.attached('plot')
  private drawing = this.attached('drawing')
  private spoken = this.attached('spoken')
  private tip = this.own(new ChartTip())
  private engine?: Engine
  /** Indexes of the drawn categories, in drawing order. */
  private shown: number[] = []
  private slices: Slices = { shown: [], sizes: [] }
  private current: ChartPoint | null = null

  constructor(
    private data: ChartData,
    node?: HTMLElement | string | null,
  ) {
    super({ template, texts: kestoNls.chart }, node)
    this.describe()
    this.watchSize(() => this.draw(), this.plot)
    this.own({ remove: () => this.engine?.dispose() })
    this.listen(this.plot, 'scroll', () => this.scrolled(), { passive: true })
    this.listenToPointer()
    this.listen(this.plot, 'keydown', (event) => this.step(event))
    this.listen(this.plot, 'blur', () => this.pointAt(null))
    void this.load(
      () => import('./chart/engine'),
      ({ default: start }) => {
        this.engine = start(this.drawing)
        this.draw()
      },
      this.plot,
    )
  }

  /** Starts loading the drawing engine while the caller still waits for the values. */
  static prepare(): void {
    import('./chart/engine').catch(() => undefined)
  }

  setData(data: ChartData): void {
    this.pointAt(null)
    this.data = data
    this.describe()
    this.draw()
  }

  override resize(): void {
    this.draw()
  }

  // Drawing

  private draw(): void {
    const { engine, data, plot } = this
    const [width, height] = [plot.clientWidth, plot.clientHeight]
    if (!engine || !width || !height || !data.categories.length) return
    this.pointAt(null)
    this.drawing.style.cssText = `width: ${width}px; height: ${height}px`
    if (engine.getWidth() !== width || engine.getHeight() !== height) engine.resize({ width, height })
    const room = this.room(width, height)
    if (data.kind === 'pie') {
      this.slices = slicesOf(data)
      this.shown = this.slices.shown
    } else this.shown = this.categoriesIn(room)
    const options =
      data.kind === 'pie' ? pieOptions(data, this.slices, room) : axesOptions(data, this.shown, room)
    engine.setOption(options, { notMerge: true })
  }

  private room(width: number, height: number): Room {
    const { fontFamily } = getComputedStyle(this.plot)
    const context = document.createElement('canvas').getContext('2d')!
    context.font = `12px ${fontFamily}`
    return { width, height, fontFamily, measure: (text) => context.measureText(text).width }
  }

  /** The categories to draw: those in view if the chart scrolls, otherwise as many as can be told apart. */
  private categoriesIn({ width, height }: Room): number[] {
    const { categories, series, categoryRoom, kind } = this.data
    const isBar = kind === 'bar'
    const length = isBar ? height : width
    const { style } = this.attached('lengthNode')
    style.cssText = ''
    const beside = isBar ? besideBars : besideColumns
    const fitting = Math.max(1, Math.floor((length - beside) / (categoryRoom ?? 1)))
    if (!categoryRoom || fitting >= categories.length)
      return shownCategories(series, categories.length, Math.max(1, Math.floor(length / 3)))
    const more = (categories.length - fitting) * categoryRoom
    style[isBar ? 'height' : 'width'] = `calc(100% + ${more}px)`
    const first = Math.min(categories.length - fitting, this.firstSeen())
    return Array.from({ length: fitting }, (_, index) => first + index)
  }

  private firstSeen(): number {
    const { kind, categoryRoom = 1 } = this.data
    return Math.round((kind === 'bar' ? this.plot.scrollTop : this.plot.scrollLeft) / categoryRoom)
  }

  private scrolled(): void {
    if (this.data.categoryRoom && this.firstSeen() !== this.shown[0]) this.draw()
  }

  /** Updates the legend and the text version for screen readers. */
  private describe(): void {
    const { label, series, kind, colors } = this.data
    this.plot.ariaLabel = label
    const hasLegend = kind !== 'pie' && series.length > 1
    const shades = chartColors(colors, series.length)
    this.attached('legend').replaceChildren(
      ...(hasLegend ? series : []).map(({ name }, index) => {
        const entry = make('li', '', { textContent: name })
        entry.style.setProperty('--color', shades[index]!)
        return entry
      }),
    )
    this.attached('values').replaceChildren(valuesTable(this.data))
  }

  // Pointing

  private listenToPointer(): void {
    const { drawing } = this
    this.listen(drawing, 'pointermove', (event) => this.pointAt(this.find(event), event))
    this.listen(drawing, 'pointerleave', ({ pointerType }) => {
      // After a tap, the tooltip stays until the user touches something else.
      if (pointerType !== 'touch') this.pointAt(null)
    })
    this.listen(window, 'pointerdown', ({ target }) => {
      if (this.current && !drawing.contains(target as Node)) this.pointAt(null)
    })
    this.listen(drawing, 'click', (event) => {
      const point = this.find(event)
      this.pointAt(point, event)
      if (point) this.onPointPress(point)
    })
  }

  /** The value at a point in the window. A column counts over the full height, so that small values can be hit. */
  private find({ clientX, clientY }: MouseEvent): ChartPoint | null {
    const { engine, data, shown } = this
    if (!engine || !shown.length) return null
    const box = this.drawing.getBoundingClientRect()
    const [x, y] = [clientX - box.left, clientY - box.top]
    if (data.kind === 'pie') {
      const pie = piePlace(data, this.room(box.width, box.height))
      const category = shown[sliceAt(x - pie.x, y - pie.y, pie.radius, this.slices.sizes, data.startAngle)]
      return category === undefined ? null : { category, series: 0 }
    }
    if (!engine.containPixel({ gridIndex: 0 }, [x, y])) return null
    const isBar = data.kind === 'bar'
    const at = engine.convertFromPixel({ gridIndex: 0 }, [x, y]) as number[]
    const place = Math.min(shown.length - 1, Math.max(0, Math.round(at[isBar ? 1 : 0]!)))
    const category = shown[place]!
    return { category, series: this.seriesAt(place, category, isBar ? y : x, isBar ? x : y) }
  }

  /** The series at the pointer: the column or bar there, or the nearest line. */
  private seriesAt(place: number, category: number, along: number, across: number): number {
    const { series, kind, barSizes } = this.data
    if (series.length < 2) return 0
    if (kind === 'line') {
      const distances = series.map(({ values }) =>
        Math.abs(this.pixelOf(place, values[category] ?? 0)[1]! - across),
      )
      return distances.indexOf(Math.min(...distances))
    }
    const axis = kind === 'bar' ? 1 : 0
    const middle = this.pixelOf(place, 0)[axis]!
    const step =
      this.shown.length > 1 ? Math.abs(this.pixelOf(place ? place - 1 : 1, 0)[axis]! - middle) : Infinity
    const width = Math.min(step * 0.76, (barSizes?.[1] ?? 60) * series.length)
    const index = Math.floor(((along - middle) / width + 0.5) * series.length)
    return Math.min(series.length - 1, Math.max(0, index))
  }

  private pixelOf(place: number, value: number): number[] {
    const at = this.data.kind === 'bar' ? [value, place] : [place, value]
    return this.engine!.convertToPixel({ gridIndex: 0 }, at) as number[]
  }

  /** Highlights a value and shows its tooltip at the pointer, or next to the value if there is no pointer. */
  private pointAt(point: ChartPoint | null, pointer?: MouseEvent): void {
    const { current } = this
    if (!point && !current) return
    const isSame = point?.category === current?.category && point?.series === current?.series
    this.current = point
    if (!isSame) this.mark(current, false)
    if (!point) {
      this.tip.hide()
      this.onPointOut()
      return
    }
    const lines = this.linesOf(point)
    this.tip.show(lines, pointer ?? this.placeOf(point), this.plot)
    if (isSame) return
    this.mark(point, true)
    if (!pointer) this.spoken.textContent = lines.join('. ')
    this.onPointOver(point)
  }

  /** A highlighted slice also moves out of its pie. */
  private mark(point: ChartPoint | null, isMarked: boolean): void {
    if (!point) return
    const place = { seriesIndex: point.series, dataIndex: this.shown.indexOf(point.category) }
    this.engine?.dispatchAction({ type: isMarked ? 'highlight' : 'downplay', ...place })
    if (this.data.kind === 'pie')
      this.engine?.dispatchAction({ type: isMarked ? 'select' : 'unselect', ...place })
  }

  private linesOf(point: ChartPoint): string[] {
    const { describe, categories, series } = this.data
    if (describe) return describe(point)
    const { name, values } = series[point.series]!
    return [categories[point.category]!, `${name}: ${localizeNumber(values[point.category]) ?? ''}`]
  }

  /** The position of a value in the window. */
  private placeOf({ category, series }: ChartPoint): { clientX: number; clientY: number } {
    const { left, top } = this.drawing.getBoundingClientRect()
    const place = this.shown.indexOf(category)
    let [x = 0, y = 0] = [0, 0]
    if (this.data.kind === 'pie') {
      const box = this.drawing.getBoundingClientRect()
      ;({ x, y } = piePlace(this.data, this.room(box.width, box.height)))
    } else [x = 0, y = 0] = this.pixelOf(place, this.data.series[series]!.values[category] ?? 0)
    return { clientX: left + x, clientY: top + y }
  }

  private step(event: KeyboardEvent): void {
    const { current, data, shown } = this
    if (current && event.key === 'Escape') this.pointAt(null)
    else if (current && (event.key === 'Enter' || event.key === ' ')) this.onPointPress(current)
    else {
      const scrolls = data.categoryRoom && data.kind !== 'pie'
      const next = nextPoint(
        event.key,
        current,
        data,
        scrolls ? data.categories.map((_, index) => index) : shown,
      )
      if (!next) return
      if (!shown.includes(next.category)) this.scrollTo(next.category)
      this.pointAt(next)
    }
    event.preventDefault()
  }

  private scrollTo(category: number): void {
    const { categoryRoom = 0, kind } = this.data
    const place = Math.max(0, category - Math.floor(this.shown.length / 2)) * categoryRoom
    if (kind === 'bar') this.plot.scrollTop = place
    else this.plot.scrollLeft = place
    this.draw()
  }
}
