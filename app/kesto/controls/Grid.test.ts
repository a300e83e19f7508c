import FeatureLayer from 'corvane/layers/FeatureLayer'
import whenLoaded from 'corvane/layers/whenLoaded'
import { beforeEach, expect, inject, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import freshPage, { setDirection } from '../testPage'
import Grid, { type GridColumn, type GridStore, type Row } from './Grid'
import FeatureLayerQueryStore from './grid/FeatureLayerQueryStore'
import MemoryStore from './grid/MemoryStore'

const server = `${inject('services')}/server/rest/services`
const column = (field: string, overrides?: object): GridColumn => ({
  field,
  label: field,
  sortable: true,
  ...overrides,
})
const columns = [column('id'), column('name'), column('size', { align: 'end' })]
const makeRows = (count: number): Row[] =>
  Array.from({ length: count }, (_, id) => ({ id, name: `Row ${id}`, size: (id * 7) % 10 }))

let layout: HTMLElement
beforeEach(() => {
  setDirection('ltr')
  layout = freshPage()
})

function open(store: GridStore, options = {}) {
  const style = 'width: 500px; height: 300px'
  const grid = new Grid({ label: 'Rows', columns, store, style, ...options }).placeAt(layout)
  const [onSelect, onOpen] = [vi.fn(), vi.fn()]
  grid.on('select', onSelect)
  grid.on('open', onOpen)
  const find = (selector: string) => [...grid.domNode.querySelectorAll<HTMLElement>(selector)]
  return {
    grid,
    onSelect,
    onOpen,
    find,
    scroller: find('.scroller')[0]!,
    row: (index: number) => find(`.body [aria-rowindex="${index + 2}"]`)[0]!,
    titles: () => find('.title').map(({ textContent }) => textContent),
    /** The texts of a column in the rendered rows. */
    texts: (field: string) => {
      const index = grid.columns
        .filter(({ hidden }) => !hidden)
        .findIndex((visibleColumn) => visibleColumn.field === field)
      return find('.body .row').map((row) => row.querySelectorAll('.cell')[index]?.textContent)
    },
  }
}

test('a click selects one row, Ctrl adds one, Shift selects a range, and Ctrl+A selects all', async () => {
  const { grid, row, onSelect, onOpen } = open(new MemoryStore(makeRows(1000), 'id'))
  await expect.poll(() => row(3)?.textContent).toContain('Row 3')
  await userEvent.click(row(3))
  await userEvent.click(row(5), { modifiers: ['Control'] })
  expect(grid.selected).toEqual([3, 5])
  await userEvent.click(row(7), { modifiers: ['Shift'] })
  expect(grid.selected).toEqual([5, 6, 7])
  await userEvent.click(row(2))
  await userEvent.keyboard('{Shift>}{ArrowDown}{ArrowDown}{/Shift}')
  expect(onSelect).toHaveBeenLastCalledWith([2, 3, 4])
  await userEvent.keyboard('{End}')
  // A row that hasn't loaded yet is selected as soon as it has.
  await expect.poll(() => grid.selected).toEqual([999])
  expect(document.activeElement).toBe(row(999))
  await userEvent.keyboard('{Enter}{Control>}a{/Control}')
  await expect.poll(() => grid.selected).toHaveLength(1000)
  expect(onOpen).toHaveBeenCalledWith(999)
  expect(row(998).ariaSelected).toBe('true')
  const russian = { key: 'ф', code: 'KeyA' }
  const arabicAfterFrench = { key: 'ض', code: 'KeyQ', keyCode: 65 }
  for (const keyInit of [russian, arabicAfterFrench]) {
    grid.selected = []
    row(999).dispatchEvent(new KeyboardEvent('keydown', { ...keyInit, ctrlKey: true, bubbles: true }))
    await expect.poll(() => grid.selected).toHaveLength(1000)
  }
})

test('dragging over text selects the text but no row, and copied cells stay in columns', async () => {
  const rows = makeRows(9)
  rows[2]!['name'] = 'Row\t2'
  const { row, onSelect } = open(new MemoryStore(rows, 'id'))
  await expect.poll(() => row(8)?.textContent).toContain('Row 8')
  const cell = row(1).querySelectorAll('.cell')[1]!
  await userEvent.dragAndDrop(cell, cell, {
    sourcePosition: { x: 11, y: 15 },
    targetPosition: { x: 45, y: 15 },
  })
  expect(getSelection()!.toString()).not.toBe('')
  expect(onSelect).not.toHaveBeenCalled()
  getSelection()!.setBaseAndExtent(row(1), 0, row(2), 4)
  const clipboardData = new DataTransfer()
  row(1).dispatchEvent(new ClipboardEvent('copy', { bubbles: true, clipboardData }))
  expect(clipboardData.getData('text/plain')).toBe('1\tRow 1\t7\n2\tRow 2\t4')
  expect(clipboardData.getData('text/html')).toContain('<td>7</td><tr><td>2</td>')
})

test('users can sort, move, resize, and hide columns by mouse and keyboard, also on right-to-left pages', async () => {
  const { grid, find, titles, texts } = open(new MemoryStore(makeRows(40), 'id'))
  await expect.poll(() => texts('size')[1]).toBe('7')
  await userEvent.click(find('.title')[2]!)
  await expect.poll(() => texts('size').slice(0, 5)).toEqual(['0', '0', '0', '0', '1'])
  await userEvent.keyboard('{Enter}')
  await expect.poll(() => texts('size')[0]).toBe('9')
  expect(find('.title')[2]!.ariaSort).toBe('descending')

  await userEvent.keyboard('{Control>}{ArrowLeft}{/Control}')
  expect(titles()).toEqual(['id', 'size', 'name'])
  const { width } = grid.columns[1]!
  await userEvent.keyboard('{Shift>}{ArrowRight}{/Shift}')
  expect(grid.columns[1]!.width).toBe(width! + 16)
  const last = find('.title')[2]!
  const pastItsCenter = { x: last.offsetWidth * 0.7, y: 10 }
  await userEvent.dragAndDrop(find('.title')[0]!, last, { targetPosition: pastItsCenter })
  expect(titles()).toEqual(['size', 'name', 'id'])
  expect(grid.order).toEqual({ attribute: 'size', descending: true })

  setDirection('rtl')
  find('.title')[0]!.focus()
  await userEvent.keyboard('{Control>}{ArrowLeft}{/Control}')
  expect(titles()).toEqual(['name', 'size', 'id'])

  grid.toggleColumns()
  const boxes = () => [...document.querySelectorAll<HTMLElement>('.kesto-column-chooser [role="checkbox"]')]
  await userEvent.click(boxes()[0]!)
  await userEvent.click(boxes()[1]!)
  expect(titles()).toEqual(['id'])
  // The last visible column can't be hidden.
  expect(boxes()[2]!.ariaDisabled).toBe('true')
  await userEvent.keyboard('{Escape}')
  expect(boxes()).toEqual([])
})

test('only formatters can return HTML, which is sanitized', async () => {
  const rows = [{ id: 1, name: '<b>A & B</b>' }]
  const formatter = (value: unknown) => `<a href="javascript:x()" onclick="x()">${value}</a>`
  const { find } = open(new MemoryStore(rows, 'id'), {
    columns: [column('name'), column('id', { formatter })],
  })
  await expect.poll(() => find('.cell')[0]?.textContent).toBe('<b>A & B</b>')
  expect(find('.cell')[1]!.innerHTML).toBe('<a>1</a>')
})

test('if some rows fail to load, the user can scroll on or try again', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const rows = new MemoryStore(makeRows(5000), 'id')
  let isDown = false
  const store: GridStore = {
    getIdentity: (row) => row['id'] as number,
    get: (id) => rows.get(id),
    query: (query, range) => {
      const response = rows.query(query, range)
      const result = isDown && range.start! > 1000 ? Promise.reject(new Error('No power.')) : response
      return Object.assign(result, { total: 5000 })
    },
  }
  const { scroller, row, find } = open(store)
  await expect.poll(() => row(0)?.textContent).toContain('Row 0')
  isDown = true
  scroller.scrollTop = 60_000
  await expect.poll(() => find('.notice')[0]!.textContent).toContain('No power.')
  scroller.scrollTop = 0
  await expect.poll(() => find('.notice')[0]!.checkVisibility()).toBe(false)
  expect(row(0).textContent).toContain('Row 0')
  scroller.scrollTop = 60_000
  await expect.poll(() => find('.notice button')[0]?.checkVisibility()).toBe(true)
  isDown = false
  await userEvent.click(find('.notice button')[0]!)
  await expect.poll(() => row(2000)?.textContent).toContain('Row 2000')
  expect(find('.notice')[0]!.checkVisibility()).toBe(false)
})

test('Shift+End selects all rows up to the last, even while those are still loading', async () => {
  const rows = new MemoryStore(makeRows(5000), 'id')
  const delay = async <T>(value: T | PromiseLike<T>, time: number): Promise<T> => {
    await new Promise((resolve) => setTimeout(resolve, time))
    return value
  }
  const store: GridStore = {
    getIdentity: (row) => row['id'] as number,
    get: (id) => rows.get(id),
    query: (query, range) => Object.assign(delay(rows.query(query, range), 20), { total: 5000 }),
    queryIds: (query, { start }) =>
      delay(
        rows
          .rowsOf(query)
          .map((row) => row['id'] as number)
          .slice(start),
        200,
      ),
  }
  const { grid, row, find } = open(store)
  await expect.poll(() => row(10)?.textContent).toContain('Row 10')
  await userEvent.click(row(1))
  await userEvent.keyboard('{Shift>}{End}{/Shift}')
  await expect.poll(() => grid.selected).toHaveLength(4999)
  expect(row(4999).ariaSelected).toBe('true')
  expect(find('.notice').some((notice) => notice.checkVisibility())).toBe(false)
})

test('old rows stay until new ones have loaded, and changes to the store appear', async () => {
  const store = new MemoryStore(makeRows(3), 'id')
  const { grid, texts, find } = open(store)
  await expect.poll(() => texts('name')).toEqual(['Row 0', 'Row 1', 'Row 2'])
  store.put({ id: 1, name: 'Changed' })
  store.remove(2)
  expect(texts('name')).toHaveLength(3)
  await expect.poll(() => texts('name')).toEqual(['Row 0', 'Changed'])
  grid.query = [1]
  await expect.poll(() => texts('name')).toEqual(['Changed'])
  grid.store = new MemoryStore([], 'id')
  await expect.poll(() => texts('name')).toEqual([])
  expect(find('.empty')[0]!.hidden).toBe(false)
})

test('the last of two million rows can be reached', async () => {
  const count = 2_000_000
  const query: GridStore['query'] = (_, { start = 0, count: size = 0 }) => {
    const rows = Array.from({ length: Math.min(size, count - start) }, (_, index) => ({ id: start + index }))
    return Object.assign(Promise.resolve(rows), { total: count })
  }
  const store = { query, get: () => undefined, getIdentity: (row: Row) => row['id'] as number }
  const pixelRatio = vi.spyOn(window, 'devicePixelRatio', 'get').mockReturnValue(4)
  const { row, scroller, grid } = open(store)
  await expect.poll(() => row(0)?.textContent).toBe('0')
  // Chrome cuts off taller elements.
  expect(scroller.scrollHeight * 4).toBeLessThan(2 ** 25)
  await userEvent.click(row(0))
  await userEvent.keyboard('{End}')
  await expect.poll(() => row(count - 1)?.textContent).toBe(String(count - 1))
  const distanceToEnd = () => {
    const [last, viewport] = [row(count - 1), scroller].map((node) => node.getBoundingClientRect())
    return Math.abs(last!.bottom - viewport!.bottom)
  }
  expect(distanceToEnd()).toBeLessThan(20)
  await expect.poll(() => grid.selected).toEqual([count - 1])
  // The user zooms the page.
  pixelRatio.mockRestore()
  grid.resize()
  expect(distanceToEnd()).toBeLessThan(20)
})

/** Opens the same data from layers whose servers have different capabilities. */
async function openRegister(id: number, options = {}) {
  const layer = await whenLoaded(new FeatureLayer(`${server}/Heritage/FeatureServer/${id}`))
  const totalCount = await layer.queryCount({ where: '1=1' })
  return new FeatureLayerQueryStore({ layer, where: '1=1', totalCount, ...options })
}

test('a layer is read page by page in a fixed order, even if the service returns fewer rows than requested', async () => {
  for (const layer of [0, 4]) {
    const store = await openRegister(layer, { batchCount: 100 })
    const sort = [{ attribute: 'KIND', descending: true }]
    const ids = await store.queryIds(undefined, { start: 150, count: 100, sort })
    const pages = [
      await store.query(undefined, { start: 100, sort }),
      await store.query({}, { start: 200, sort }),
    ]
    expect(pages.map(({ length }) => length)).toEqual([100, 100])
    const loadedIds = pages.flat().map((row) => store.getIdentity(row))
    expect(loadedIds.slice(50, 150)).toEqual(ids)
    expect(store.get(ids[0]!)).toMatchObject({ OBJECTID: ids[0] })
  }
})

test('rows requested by ID keep the order of the IDs, and missing ones are left out', async () => {
  const objectIds = [30, 999_999, 7, ...Array.from({ length: 60 }, (_, index) => 100 - index)]
  const store = await openRegister(3, { objectIds })
  const page = store.query()
  expect((await page).map((row) => row['OBJECTID'])).toEqual([30, 7, ...objectIds.slice(3, 25)])
  expect(await page.total).toBe(63)
  const some = store.query(() => [9, 3])
  expect(await some.map((row) => row['OBJECTID'])).toEqual([9, 3])
  expect(await some.total).toBe(2)
  const pastEnd = store.query(undefined, { start: 75 })
  expect(await pastEnd).toEqual([])
})
