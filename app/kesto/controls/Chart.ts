/*
 * Draws chart data with an engine that is loaded on demand, and turns pointer and key input into
 * points, which are pairs of a category index and a series index. `draw` picks the categories to
 * show and keeps them in `drawnCategories`; hit tests, highlights, and tooltips all translate
 * between positions in that list and indexes in the data. Every change of the current point goes
 * through `highlight`, which updates the engine, the tooltip, and the listeners. The legend and
 * the table for screen readers come from `describe`, which needs no engine.
 */
import Control from 'toolkit/Control'
import make from 'toolkit/make'
import { localizeNumber } from '../utils/texts'
import type { ChartData, ChartPoint } from './chart/ChartData'
import ChartTip from './chart/ChartTip'
import chartColors from './chart/chartColors'
import createAxesOptions from './chart/createAxesOptions'
import createPieOptions, { layOutPie } from './chart/createPieOptions'
import createValuesTable from './chart/createValuesTable'
import type { DrawingArea } from './chart/drawing'
import type { Engine } from './chart/engine'
import nextPoint from './chart/nextPoint'
import sampleCategories from './chart/sampleCategories'
import sliceAt from './chart/sliceAt'
import slicesOf, { type Slices } from './chart/slices'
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
const [barAxisHeight, columnAxisWidth] = [40, 100]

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
  private liveRegion = this.attached('spoken')
  private tip = this.own(new ChartTip())
  /**
   * Undefined until the import has finished; until then `draw` and `findPoint` return early.
   */
  private engine?: Engine
  /** Indexes of the drawn categories, in drawing order. */
  private drawnCategories: number[] = []
  /**
   * Kept from the last drawing of a pie, so that hit tests use the same slices as the picture.
   * Both lists have the same order.
   */
  private slices: Slices = { drawnCategories: [], sizes: [] }
  /**
   * Its category is an index in the data, not a position in `drawnCategories`.
   */
  private highlighted: ChartPoint | null = null

  constructor(
    private data: ChartData,
    node?: HTMLElement | string | null,
  ) {
    super({ template, texts: kestoNls.chart }, node)
    this.describe()
    this.watchSize(() => this.draw(), this.plot)
    // The engine arrives later, so the function looks it up only when the chart is destroyed.
    this.own({ remove: () => this.engine?.dispose() })
    this.listen(this.plot, 'scroll', () => this.handleScroll(), { passive: true })
    this.addPointerListeners()
    this.listen(this.plot, 'keydown', (event) => this.handleKey(event))
    this.listen(this.plot, 'blur', () => this.highlight(null))
    void this.load(
      () => import('./chart/engine'),
      ({ default: startEngine }) => {
        this.engine = startEngine(this.drawing)
        // Draws whatever `data` holds by now, including data set while the engine was loading.
        this.draw()
      },
      this.plot,
    )
  }

  /** Starts loading the drawing engine while the caller still waits for the values. */
  static prepare(): void {
    // The constructor imports the same module again and gets the one already loaded. A failure is
    // ignored here, because no one waits for this promise.
    import('./chart/engine').catch(() => undefined)
  }

  setData(data: ChartData): void {
    // Must come before the new data, because the highlighted indexes refer to the old data and its
    // drawing.
    this.highlight(null)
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
    // The engine knows the highlight by its position among the categories drawn so far, so it is
    // cleared before that list changes.
    this.highlight(null)
    // Even in a chart that scrolls, the drawing is only as large as the visible part; `lengthNode`
    // provides the length to scroll.
    this.drawing.style.cssText = `width: ${width}px; height: ${height}px`
    if (engine.getWidth() !== width || engine.getHeight() !== height) engine.resize({ width, height })
    const area = this.getDrawingArea(width, height)
    if (data.kind === 'pie') {
      this.slices = slicesOf(data)
      this.drawnCategories = this.slices.drawnCategories
    } else this.drawnCategories = this.fitCategories(area)
    const options =
      data.kind === 'pie'
        ? createPieOptions(data, this.slices, area)
        : createAxesOptions(data, this.drawnCategories, area)
    // Without `notMerge`, parts of the previous options, such as series that are gone, would stay
    // in the chart.
    engine.setOption(options, { notMerge: true })
  }

  private getDrawingArea(width: number, height: number): DrawingArea {
    const { fontFamily } = getComputedStyle(this.plot)
    // The canvas is never shown; it only measures how wide a text is in the font of the page.
    const context = document.createElement('canvas').getContext('2d')!
    context.font = `12px ${fontFamily}`
    return { width, height, fontFamily, measureText: (text) => context.measureText(text).width }
  }

  /** The categories to draw: those in view if the chart scrolls, otherwise as many as can be told apart. */
  private fitCategories({ width, height }: DrawingArea): number[] {
    const { categories, series, categorySize, kind } = this.data
    const isBar = kind === 'bar'
    const length = isBar ? height : width
    const { style } = this.attached('lengthNode')
    style.cssText = ''
    const axisSize = isBar ? barAxisHeight : columnAxisWidth
    // For example, 400 pixels minus 100 for the axis leave room for 18 categories of 16.5 pixels.
    // At least one is drawn, however small the chart is.
    const capacity = Math.max(1, Math.floor((length - axisSize) / (categorySize ?? 1)))
    if (!categorySize || capacity >= categories.length)
      return sampleCategories(series, categories.length, Math.max(1, Math.floor(length / 3)))
    // At the far end the scroll offset equals this extra length, which divided by the category
    // size gives exactly the first index of the last view.
    const extraLength = (categories.length - capacity) * categorySize
    style[isBar ? 'height' : 'width'] = `calc(100% + ${extraLength}px)`
    // Read the scroll position only now that the length is set again: with the length cleared, the
    // browser could move it back to 0.
    const first = Math.min(categories.length - capacity, this.getFirstVisibleIndex())
    return Array.from({ length: capacity }, (_, index) => first + index)
  }

  private getFirstVisibleIndex(): number {
    const { kind, categorySize = 1 } = this.data
    // Rounding switches to the next category halfway: with 16.5 pixels each, an offset of 8 still
    // gives 0, and 9 gives 1.
    return Math.round((kind === 'bar' ? this.plot.scrollTop : this.plot.scrollLeft) / categorySize)
  }

  private handleScroll(): void {
    // Most scroll events move by less than a category, and a redraw would also clear the
    // highlight.
    if (this.data.categorySize && this.getFirstVisibleIndex() !== this.drawnCategories[0]) this.draw()
  }

  /** Updates the legend and the text version for screen readers. */
  private describe(): void {
    const { label, series, kind, colors } = this.data
    this.plot.ariaLabel = label
    // A single series needs no legend. For a pie, the colors stand for categories, not series.
    const hasLegend = kind !== 'pie' && series.length > 1
    const palette = chartColors(colors, series.length)
    this.attached('legend').replaceChildren(
      ...(hasLegend ? series : []).map(({ name }, index) => {
        const entry = make('li', '', { textContent: name })
        entry.style.setProperty('--color', palette[index]!)
        return entry
      }),
    )
    this.attached('values').replaceChildren(createValuesTable(this.data))
  }

  // Pointing

  private addPointerListeners(): void {
    const { drawing } = this
    this.listen(drawing, 'pointermove', (event) => this.highlight(this.findPoint(event), event))
    this.listen(drawing, 'pointerleave', ({ pointerType }) => {
      // After a tap, the tooltip stays until the user touches something else.
      if (pointerType !== 'touch') this.highlight(null)
    })
    this.listen(window, 'pointerdown', ({ target }) => {
      if (this.highlighted && !drawing.contains(target as Node)) this.highlight(null)
    })
    this.listen(drawing, 'click', (event) => {
      const point = this.findPoint(event)
      // A click outside the values clears the highlight and presses nothing.
      this.highlight(point, event)
      if (point) this.onPointPress(point)
    })
  }

  /** The value at a point in the window. A column counts over the full height, so that small values can be hit. */
  private findPoint({ clientX, clientY }: MouseEvent): ChartPoint | null {
    const { engine, data, drawnCategories } = this
    if (!engine || !drawnCategories.length) return null
    const box = this.drawing.getBoundingClientRect()
    const [x, y] = [clientX - box.left, clientY - box.top]
    if (data.kind === 'pie') {
      // The pie's center and radius are computed again as for the drawing, so both must use
      // `layOutPie`.
      const pie = layOutPie(data, this.getDrawingArea(box.width, box.height))
      const category =
        drawnCategories[sliceAt(x - pie.x, y - pie.y, pie.radius, this.slices.sizes, data.startAngle)]
      // Outside the pie `sliceAt` gives -1, which finds no category.
      return category === undefined ? null : { category, series: 0 }
    }
    if (!engine.containPixel({ gridIndex: 0 }, [x, y])) return null
    const isBar = data.kind === 'bar'
    const axisValues = engine.convertFromPixel({ gridIndex: 0 }, [x, y]) as number[]
    // The rounded position can lie beyond the first or last category at the edges of the grid, so
    // it is limited to those drawn.
    const drawnIndex = Math.min(
      drawnCategories.length - 1,
      Math.max(0, Math.round(axisValues[isBar ? 1 : 0]!)),
    )
    const category = drawnCategories[drawnIndex]!
    return { category, series: this.seriesAt(drawnIndex, category, isBar ? y : x, isBar ? x : y) }
  }

  /** The series at the pointer: the column or bar there, or the nearest line. */
  private seriesAt(drawnIndex: number, category: number, categoryPixel: number, valuePixel: number): number {
    const { series, kind, barSizes } = this.data
    if (series.length < 2) return 0
    if (kind === 'line') {
      // A missing value counts as 0 here, as it does for the position of the tooltip. If two lines
      // are equally near, the first one wins.
      const distances = series.map(({ values }) =>
        Math.abs(this.toPixels(drawnIndex, values[category] ?? 0)[1]! - valuePixel),
      )
      return distances.indexOf(Math.min(...distances))
    }
    const axis = kind === 'bar' ? 1 : 0
    const center = this.toPixels(drawnIndex, 0)[axis]!
    // The distance to the previous category, or to the next one for the first. A lone category has
    // no neighbor, so only the bar size limits its width.
    const spacing =
      this.drawnCategories.length > 1
        ? Math.abs(this.toPixels(drawnIndex ? drawnIndex - 1 : 1, 0)[axis]! - center)
        : Infinity
    // This must match the width that the columns are drawn with. With a spacing of 100 and two
    // series, the group is 76 pixels wide; 20 pixels right of the center give 1.53, so series 1,
    // and 10 pixels left give 0.74, so series 0.
    const width = Math.min(spacing * 0.76, (barSizes?.[1] ?? 60) * series.length)
    const index = Math.floor(((categoryPixel - center) / width + 0.5) * series.length)
    return Math.min(series.length - 1, Math.max(0, index))
  }

  private toPixels(drawnIndex: number, value: number): number[] {
    // Bars lie on their side, so the value comes first and the category second. Needs a loaded
    // engine.
    const axisValues = this.data.kind === 'bar' ? [value, drawnIndex] : [drawnIndex, value]
    return this.engine!.convertToPixel({ gridIndex: 0 }, axisValues) as number[]
  }

  /** Highlights a value and shows its tooltip at the pointer, or next to the value if there is no pointer. */
  private highlight(point: ChartPoint | null, pointer?: MouseEvent): void {
    const { highlighted } = this
    // Nothing was highlighted and nothing is now, so listeners get no `point-out`.
    if (!point && !highlighted) return
    const isSame = point?.category === highlighted?.category && point?.series === highlighted?.series
    this.highlighted = point
    if (!isSame) this.setHighlighted(highlighted, false)
    if (!point) {
      this.tip.hide()
      this.onPointOut()
      return
    }
    const lines = this.getTooltipLines(point)
    this.tip.show(lines, pointer ?? this.positionOf(point), this.plot)
    // On the same value, the tooltip has followed the pointer, but listeners hear nothing new.
    if (isSame) return
    this.setHighlighted(point, true)
    // Only moves with the keyboard are spoken.
    if (!pointer) this.liveRegion.textContent = lines.join('. ')
    this.onPointOver(point)
  }

  /** A highlighted slice also moves out of its pie. */
  private setHighlighted(point: ChartPoint | null, isHighlighted: boolean): void {
    if (!point) return
    // The engine knows only the drawn categories, so it needs the position among them.
    const target = { seriesIndex: point.series, dataIndex: this.drawnCategories.indexOf(point.category) }
    this.engine?.dispatchAction({ type: isHighlighted ? 'highlight' : 'downplay', ...target })
    if (this.data.kind === 'pie')
      this.engine?.dispatchAction({ type: isHighlighted ? 'select' : 'unselect', ...target })
  }

  private getTooltipLines(point: ChartPoint): string[] {
    const { formatTooltip, categories, series } = this.data
    if (formatTooltip) return formatTooltip(point)
    const { name, values } = series[point.series]!
    return [categories[point.category]!, `${name}: ${localizeNumber(values[point.category]) ?? ''}`]
  }

  /** The position of a value in the window. */
  private positionOf({ category, series }: ChartPoint): { clientX: number; clientY: number } {
    const { left, top } = this.drawing.getBoundingClientRect()
    const drawnIndex = this.drawnCategories.indexOf(category)
    let [x = 0, y = 0] = [0, 0]
    // In a pie the tooltip goes to the center, whichever slice it is for. Elsewhere it goes to the
    // end of the value, or to zero if the value is missing.
    if (this.data.kind === 'pie') {
      const box = this.drawing.getBoundingClientRect()
      ;({ x, y } = layOutPie(this.data, this.getDrawingArea(box.width, box.height)))
    } else [x = 0, y = 0] = this.toPixels(drawnIndex, this.data.series[series]!.values[category] ?? 0)
    return { clientX: left + x, clientY: top + y }
  }

  private handleKey(event: KeyboardEvent): void {
    const { highlighted, data, drawnCategories } = this
    if (highlighted && event.key === 'Escape') this.highlight(null)
    else if (highlighted && (event.key === 'Enter' || event.key === ' ')) this.onPointPress(highlighted)
    else {
      // In a chart that scrolls, the keys can reach every category, otherwise only the drawn ones.
      const canScroll = data.categorySize && data.kind !== 'pie'
      const next = nextPoint(
        event.key,
        highlighted,
        data,
        canScroll ? data.categories.map((_, index) => index) : drawnCategories,
      )
      if (!next) return
      // Scrolling redraws, which clears the highlight, and the tooltip needs the category to be
      // drawn. So it comes before `highlight`.
      if (!drawnCategories.includes(next.category)) this.scrollTo(next.category)
      this.highlight(next)
    }
    // Keys without a next point have returned above and keep their usual effect.
    event.preventDefault()
  }

  private scrollTo(category: number): void {
    const { categorySize = 0, kind } = this.data
    // Puts the category in the middle: with 18 drawn, category 50 gives 41 as the first one. The
    // browser limits an offset beyond the end.
    const offset = Math.max(0, category - Math.floor(this.drawnCategories.length / 2)) * categorySize
    if (kind === 'bar') this.plot.scrollTop = offset
    else this.plot.scrollLeft = offset
    // The scroll event comes too late for the caller, so draw now. `handleScroll` then finds the
    // same first category and leaves the new highlight alone.
    this.draw()
  }
}
