import Control from 'toolkit/Control'
import { applyWidgetOptions, type WidgetOptions } from '../utils/widgetOptions'
import { discard, nodeOf, type View } from './ViewStack'
import './css/tileLayoutContainer.css'

interface Size {
  width: number
  height: number
}

type Layout =
  | { strategy: 'fixWidth'; itemSize: Size }
  /**
   * The first entry with a `screenWidth` of at least the container's width is used. Sort the entries by `screenWidth`.
   */
  | { strategy: 'breakWidth'; itemSize: (Size & { screenWidth: number })[] }
  /** The height in pixels, or as a percentage of the width, such as "75%". */
  | { strategy: 'fixCols'; itemSize: { height: number | string }; maxCols: number }

export type TileLayoutOptions = Layout & {
  items?: View[]
  hmargin?: number
  vmargin?: number
} & WidgetOptions

/** Arranges its items as tiles of the same size. */
export default class TileLayoutContainer extends Control {
  declaredClass = 'kesto.controls.TileLayoutContainer'
  items: View[]
  hmargin: number
  vmargin: number
  strategy: Layout['strategy']
  itemSize: Layout['itemSize']
  maxCols: number | undefined

  constructor(options: TileLayoutOptions, node?: HTMLElement | string | null) {
    super({ baseClass: 'kesto-tile-container' }, node)
    applyWidgetOptions(this, options)
    this.strategy = options.strategy
    this.itemSize = options.itemSize
    this.maxCols = 'maxCols' in options ? options.maxCols : undefined
    this.items = [...(options.items ?? [])]
    this.hmargin = options.hmargin ?? 15
    this.vmargin = options.vmargin ?? 15
  }

  override startup(): void {
    if (this.started) return
    super.startup()
    this.appendAll()
  }

  addItem(item: View): void {
    this.items.push(item)
    this.appendItem(item)
    this.resize()
  }

  addItems(items: View[]): void {
    this.items.push(...items)
    this.appendAll()
  }

  removeItem(label: string): void {
    const index = this.items.findIndex((item) => item.label === label)
    if (index < 0) return
    for (const item of this.items.splice(index, 1)) discard(item)
    this.resize()
  }

  empty(): void {
    for (const item of this.items.splice(0)) discard(item)
  }

  /** Owners have to call this when the size of the container changes. */
  override resize(): void {
    // `clientWidth` excludes the scroll bar.
    const size = sizeOfTiles(this as Layout, this.domNode.clientWidth, this.hmargin)
    const columns = Math.max(
      1,
      Math.floor((this.domNode.clientWidth + this.hmargin) / (size.width + this.hmargin)),
    )
    for (const [index, item] of this.items.entries()) {
      const { style } = nodeOf(item)
      style.position = 'absolute'
      style.top = `${(this.vmargin + size.height) * Math.floor(index / columns)}px`
      style[isRTL ? 'right' : 'left'] = `${(this.hmargin + size.width) * (index % columns)}px`
      if (size.width >= 0) style.width = `${size.width}px`
      if (size.height >= 0) style.height = `${size.height}px`
    }
  }

  private appendAll(): void {
    for (const item of this.items) this.appendItem(item)
    this.resize()
  }

  private appendItem(item: View): void {
    this.domNode.append(nodeOf(item))
    if (item instanceof Control && !item.started) item.startup()
  }
}

function sizeOfTiles(layout: Layout, available: number, gap: number): Size {
  if (layout.strategy === 'fixWidth') return layout.itemSize
  if (layout.strategy === 'breakWidth') {
    // If the container is wider than all entries, use the widest one.
    return layout.itemSize.find(({ screenWidth }) => screenWidth >= available) ?? layout.itemSize.at(-1)!
  }
  const width = (available - gap * (layout.maxCols - 1)) / layout.maxCols
  const { height } = layout.itemSize
  return { width, height: typeof height === 'number' ? height : (width * Number.parseFloat(height)) / 100 }
}
