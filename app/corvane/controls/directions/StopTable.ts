import Control from 'toolkit/Control'
import dragRows from 'toolkit/dragRows'
import type Graphic from '../../graphic'
import type Search from '../Search'
import type { SearchOptions, SearchResult } from '../Search'
import StopRow from './StopRow'
import { getLabelAt, indexOf, isReached, isWaypoint, type ListedStop, type Stops } from './stops'

interface Events {
  type: [stop: ListedStop, text: string]
  select: [stop: ListedStop, result: SearchResult]
  locate: [stop: ListedStop, location: Graphic]
  remove: [index: number]
  center: [stop: ListedStop]
  move: [from: number, to: number]
}

interface TableSettings {
  alphabet: string | readonly string[]
  canChange: boolean
  /** Whether the route ends at the first stop again, instead of at the last one. */
  returnsToStart: boolean
}

const template = `
<table class="corvaneStops" role="presentation"><tbody data-attach-point="containerNode"></tbody></table>`

/** The list of stops, with a search box for each. It doesn't change the stops itself, but fires events. */
export default class StopTable extends Control<Events> {
  #rows = new Map<number, StopRow>()
  #stops: Stops = []

  constructor(private getSearchOptions: () => SearchOptions) {
    super({ template })
    this.own(
      dragRows(this.containerNode, {
        handles: '.corvaneStopIcon, .corvaneStopDnDHandle button',
        drop: (from, to) => this.emit('move', from, to),
        pageClass: 'corvaneDndDragDirection',
      }),
    )
  }

  /** The search boxes, one for each stop, in the same order. */
  get searches(): Search[] {
    return this.#stops.flatMap(({ key }) => this.#rows.get(key)?.search ?? [])
  }

  getRow({ key }: ListedStop): StopRow | undefined {
    return this.#rows.get(key)
  }

  show(stops: Stops, { alphabet, canChange, returnsToStart }: TableSettings): void {
    const focused = document.activeElement
    this.#stops = stops
    for (const [key, row] of this.#rows) {
      if (indexOf(stops, key) >= 0) continue
      this.#rows.delete(key)
      row.destroy()
    }
    const visibleStops = stops.filter((stop) => !isWaypoint(stop))
    for (const [index, stop] of stops.entries()) {
      const { domNode } = this.#rows.get(stop.key) ?? this.#createRow(stop.key)
      if (this.containerNode.children[index] !== domNode)
        this.containerNode.insertBefore(domNode, this.containerNode.children[index] ?? null)
      const isLast = stop === visibleStops.at(-1) && !returnsToStart
      this.#rows.get(stop.key)!.show(stop, {
        label: getLabelAt(stops, index, alphabet),
        position: stop === visibleStops[0] ? 'first' : isLast ? 'last' : 'between',
        isUnreached: !isReached(stop),
        canRemove: visibleStops.length > 2,
        canChange,
      })
    }
    // A row loses the focus when it is moved in the DOM, so restore it.
    if (focused instanceof HTMLElement && focused !== document.activeElement && focused.isConnected)
      if (this.domNode.contains(focused)) focused.focus({ preventScroll: true })
  }

  override destroy(): void {
    for (const row of this.#rows.values()) row.destroy()
    super.destroy()
  }

  #createRow(key: number): StopRow {
    const row = new StopRow(this.getSearchOptions())
    this.#rows.set(key, row)
    const getStop = () => this.#stops[indexOf(this.#stops, key)]!
    row.on('type', (text) => this.emit('type', getStop(), text))
    row.on('select', (result) => this.emit('select', getStop(), result))
    row.on('locate', (location) => this.emit('locate', getStop(), location))
    row.on('remove', () => this.emit('remove', indexOf(this.#stops, key)))
    row.on('center', () => this.emit('center', getStop()))
    row.on('move', (step) => this.#moveStop(key, step))
    return row
  }

  /** Moves a stop past the next visible one, which skips waypoints. */
  #moveStop(key: number, step: 1 | -1): void {
    const from = indexOf(this.#stops, key)
    let to = from + step
    while (isWaypoint(this.#stops[to])) to += step
    if (this.#stops[to]) this.emit('move', from, to)
  }
}
