import freshPage, { makeMapElement } from 'kesto/testPage'
import { makeTestWidget } from 'kesto/testWidgets.fixture'
import { expect, it } from 'vitest'
import PopupTileNodes, { calculateGrid } from './PopupTileNodes'

it.each([
  [400, 400, { rows: 3, cols: 3, cellSize: 120, showLabel: true }],
  [1000, 700, { rows: 4, cols: 4, cellSize: 120, showLabel: true }],
  [390, 732, { rows: 4, cols: 3, cellSize: 116, showLabel: true }],
  [300, 250, { rows: 3, cols: 3, cellSize: 70, showLabel: false }],
  [69, 500, null],
])('calculates the grid of tiles for a map of %i by %i pixels', (width, height, grid) => {
  const result = calculateGrid(width, height)
  if (grid) expect(result).toMatchObject(grid)
  else expect(result).toBeNull()
})

it('tiles are spread over pages, which are rebuilt only if the number of rows or columns changes', async () => {
  const map = makeMapElement()
  freshPage().append(map)
  const resize = (width: number, height: number) => {
    map.style.cssText = `position: absolute; width: ${width}px; height: ${height}px`
  }
  resize(400, 400)
  const items = Array.from({ length: 10 }, (_, i) => makeTestWidget(`w${i}`, { label: `Widget <b>${i}</b>` }))
  const popup = new PopupTileNodes({ items })
  popup.placeAt(map)
  popup.startup()
  const shown = () =>
    [...popup.domNode.querySelectorAll<HTMLElement>('.page > *')].filter((node) => node.offsetWidth)
  const getDotStates = () =>
    [...popup.domNode.querySelectorAll('.point')].map((node) => node.classList.length > 1)
  expect([shown().length, getDotStates()]).toEqual([9, [true, false]])
  // The tiles form whole rows in the calculated size.
  expect(new Set(shown().map((node) => node.offsetTop)).size).toBe(3)

  popup.domNode.querySelectorAll<HTMLElement>('.point')[1]!.click()
  expect([shown().length, shown()[0]!.textContent, getDotStates()]).toEqual([9, 'Widget 9', [false, true]])

  const [tile] = shown()
  resize(300, 250)
  await expect.poll(() => tile!.offsetWidth).toBe(66)
  expect(shown()[0]).toBe(tile)
  expect(tile!.querySelector('img')!.offsetWidth).toBe(26)

  // If a panel or a table leaves only a strip of the map, the tiles use the whole page.
  for (const [width, height] of [[60, 400] as const, [400, 60] as const]) {
    resize(300, 250)
    await expect.poll(() => shown()[0]!.offsetWidth).toBe(66)
    resize(width, height)
    await expect.poll(() => shown()[0]!.offsetWidth).toBe(116)
    expect(shown().length).toBe(16)
  }
  resize(1000, 700)
  await expect.poll(() => shown().length).toBe(16)
  expect([shown()[0]!.textContent, getDotStates()]).toEqual(['Widget 0', []])

  shown()[3]!.click()
  expect(popup.domNode.offsetWidth).toBe(0)
  popup.destroy()
})
