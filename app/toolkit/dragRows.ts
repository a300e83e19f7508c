import type Handle from './Handle'
import { listen } from './Handle'

export interface DragRowsOptions {
  /** A selector for the elements that rows can be dragged by. */
  handles: string
  drop: (from: number, to: number) => void
  /** A CSS class that the page's body has while a row is dragged. */
  pageClass?: string
}

/** Pixels that the pointer may move during a click without starting a drag. */
const dragThreshold = 5

/** Lets users drag the rows of a list up and down, by mouse or touch. */
export default function dragRows(list: HTMLElement, { handles, drop, pageClass }: DragRowsOptions): Handle {
  return listen(list, 'pointerdown', (press) => {
    const handle = (press.target as Element).closest<HTMLElement>(handles)
    const row = [...list.children].find((child) => child.contains(handle)) as HTMLElement | undefined
    if (!handle || !row || press.button !== 0 || !press.isPrimary) return
    const visibleRows = ([...list.children] as HTMLElement[]).filter((child) => !child.hidden)
    const centers = visibleRows.map((visibleRow) => {
      const { top, height } = visibleRow.getBoundingClientRect()
      return top + height / 2
    })
    const { offsetHeight } = row
    const from = visibleRows.indexOf(row)
    const drag = new AbortController()
    const { signal } = drag
    let to = from
    let isDragged = false

    listen(
      window,
      'pointermove',
      ({ pointerId, clientY }) => {
        if (pointerId !== press.pointerId) return
        const offset = clientY - press.clientY
        if (!isDragged && Math.abs(offset) < dragThreshold) return
        isDragged = true
        const center = centers[from]! + offset
        to = centers.filter((other, i) => i !== from && other < center).length
        row.classList.add('dragged')
        if (pageClass) document.body.classList.add(pageClass)
        row.style.translate = `0 ${offset}px`
        const getDirection = (i: number) => (i < from && i >= to ? 1 : i > from && i <= to ? -1 : 0)
        for (const [i, visibleRow] of visibleRows.entries())
          if (visibleRow !== row) visibleRow.style.translate = `0 ${getDirection(i) * offsetHeight}px`
      },
      { signal },
    )
    const end = (event: PointerEvent) => {
      if (event.pointerId !== press.pointerId) return
      drag.abort()
      row.classList.remove('dragged')
      if (pageClass) document.body.classList.remove(pageClass)
      for (const visibleRow of visibleRows) visibleRow.style.translate = ''
      if (!isDragged) return
      // Ignore the click that browsers report at the end of a drag.
      const clickBlocker = listen(window, 'click', (click) => click.stopPropagation(), {
        capture: true,
        once: true,
      })
      setTimeout(() => clickBlocker.remove())
      const rows = [...list.children]
      if (event.type === 'pointerup' && to !== from) drop(rows.indexOf(row), rows.indexOf(visibleRows[to]!))
    }
    listen(window, 'pointerup', end, { signal })
    listen(window, 'pointercancel', end, { signal })
  })
}
