/*
 * Checks charts in a real browser, with real pointer and key events, and then the pure functions
 * that they are built on. `show` puts a chart in a container of fixed size on a fresh page, waits
 * until it is drawn, and keeps it in `chart`, from where `afterEach` destroys it. A test that
 * shows several charts destroys each one itself before the next.
 */
import freshPage from 'kesto/testPage'
import { afterEach, expect, it, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import Chart, { type ChartData, type ChartPoint } from './Chart'
import chartColors from './chart/chartColors'
import createValueScale from './chart/createValueScale'
import sampleCategories from './chart/sampleCategories'
import sliceAt from './chart/sliceAt'

/**
 * The value 2000 dwarfs 10 and 1, so their columns are almost too low to see. The other traps are
 * a missing value and a category name with tags in it.
 */
const data: ChartData = {
  kind: 'column',
  label: 'People by town',
  categories: ['<b>Ash</b>', 'Birch', 'Cedar'],
  series: [
    { name: 'People', values: [10, 2000, 1] },
    { name: 'Homes', values: [4, null, 2] },
  ],
}

let chart: Chart | undefined
afterEach(() => chart?.destroy())

async function show(overrides: Partial<ChartData> = {}, width = 400, height = 300): Promise<HTMLElement> {
  const layout = freshPage()
  const container = document.createElement('div')
  container.style.cssText = `width: ${width}px; height: ${height}px`
  layout.append(container)
  chart = new Chart({ ...data, ...overrides }).placeAt(container)
  // The drawing engine loads asynchronously, so the constructor returns before anything is drawn.
  await expect.poll(() => chart!.domNode.querySelectorAll('.drawing path').length).toBeGreaterThan(2)
  return chart.domNode
}

const tip = () => document.querySelector('.kesto-chart-tip')?.textContent ?? ''

// Positions are fractions of the drawing's size. At 0.93 the pointer is right of the middle of the
// last category, so it hits the second series. In the pie, Birch has 2000 of 2011, so a point just
// right of the center is in its slice.
test.each<[kind: ChartData['kind'], x: number, y: number, point: ChartPoint]>([
  ['column', 0.5, 0.1, { category: 1, series: 0 }],
  ['column', 0.93, 0.1, { category: 2, series: 1 }],
  ['bar', 0.9, 0.13, { category: 0, series: 0 }],
  ['line', 0.55, 0.1, { category: 1, series: 0 }],
  ['pie', 0.55, 0.5, { category: 1, series: 0 }],
])(
  'pointing at or clicking a %s chart finds the value there, however small it is',
  async (kind, x, y, point) => {
    const node = await show({ kind })
    const onPress = vi.fn()
    chart!.on('point-press', onPress)
    const drawing = node.querySelector<HTMLElement>('.drawing')!
    const position = { x: x * drawing.offsetWidth, y: y * drawing.offsetHeight }
    await userEvent.hover(drawing, { position })
    expect(tip()).toContain(data.categories[point.category])
    await userEvent.click(drawing, { position })
    expect(onPress).toHaveBeenCalledWith(point)
    await userEvent.hover(document.body, { position: { x: 900, y: 600 } })
    expect(tip()).toBe('')
  },
)

it.each([2, 3, 4, 5, 6])('a chart of %i columns labels each one at any width', async (count) => {
  const categories = ['Failed', 'Passed', 'Remarks made', 'Waiting', 'Unknown', 'Elsewhere'].slice(0, count)
  const series = [{ name: 'Inspections', values: categories.map((_, index) => 1234 * (index + 1)) }]
  // For 2 columns, the widths are 300, 144, 168, and 180 pixels; for 6 they are 300, 432, 456, and
  // 540.
  for (const width of [300, 72 * count, 72 * count + 24, 90 * count]) {
    const node = await show({ categories, series }, width, 600)
    const texts = [...node.querySelectorAll('.drawing text')].map(({ textContent }) => textContent).join(' ')
    // Only the first five letters must be there in one piece, so a label may wrap or be cut after
    // them.
    for (const name of categories) expect(texts, `${width} pixels`).toContain(name.slice(0, 5))
    chart!.destroy()
  }
})

it('large values have short labels, unless several ticks would have the same one', async () => {
  const labelsOf = async (...values: number[]) => {
    const node = await show({ kind: 'line', series: [{ name: 'People', values }] })
    const labels = [...node.querySelectorAll('.drawing text')].map(({ textContent }) => textContent)
    chart!.destroy()
    return labels
  }
  expect(await labelsOf(12_000, 240_000, 12_000)).toContain('50K')
  // Rounded to a short form such as 1.2M, the ticks between 1,204,000 and 1,209,000 would all look
  // the same.
  expect(await labelsOf(1_204_000, 1_209_000, 1_206_500)).toContain('1,206,000')
})

it('the arrow keys move through the values, and screen readers get them as a table', async () => {
  const node = await show()
  const [onOver, onPress] = [vi.fn(), vi.fn()]
  chart!.on('point-over', onOver)
  chart!.on('point-press', onPress)
  node.querySelector<HTMLElement>('.plot')!.focus()
  await userEvent.keyboard('{ArrowRight}')
  // Names from services must appear as text, never as HTML.
  expect(tip()).toBe('<b>Ash</b>People: 10')
  await userEvent.keyboard('{ArrowRight}{ArrowDown}{End}{Enter}')
  // Each move reports one point, even Homes in Birch, which has no value. End keeps the series and
  // goes to the last category. Enter presses the point without reporting a move.
  expect(onOver.mock.calls.flat()).toEqual([
    { category: 0, series: 0 },
    { category: 1, series: 0 },
    { category: 1, series: 1 },
    { category: 2, series: 1 },
  ])
  expect(onPress).toHaveBeenCalledExactlyOnceWith({ category: 2, series: 1 })
  expect(node.querySelector('[aria-live]')!.textContent).toBe('Cedar. Homes: 2')
  await userEvent.keyboard('{Escape}')
  expect(tip()).toBe('')
  const rows = [...node.querySelectorAll('tr')].map((row) => [...row.cells].map((cell) => cell.textContent))
  // A missing value becomes an empty cell, not a zero.
  expect(rows).toEqual([
    ['', 'People', 'Homes'],
    ['<b>Ash</b>', '10', '4'],
    ['Birch', '2,000', ''],
    ['Cedar', '1', '2'],
  ])
})

it('a chart with more categories than fit scrolls, and the keyboard scrolls it', async () => {
  const categories = Array.from({ length: 100_000 }, (_, index) => `Town ${index + 1}`)
  const values = categories.map((_, index) => index % 100)
  const node = await show({ categories, series: [{ name: 'People', values }], categorySize: 16.5 })
  const plot = node.querySelector<HTMLElement>('.plot')!
  // 100,000 categories of 16.5 pixels need about 1,650,000 pixels, but only those in view are
  // drawn: about 18 in a width of 400.
  expect(plot.scrollWidth).toBeGreaterThan(1_600_000)
  expect(node.querySelectorAll('.drawing path').length).toBeLessThan(100)
  plot.focus()
  await userEvent.keyboard('{End}')
  expect(tip()).toBe('Town 100000People: 99')
})

// Whole values get whole steps, even with room for more: 1 to 2 has an interval of 1. Without a
// forced zero, the axis may start at 1001. No values at all give 0 to 1, and a single 7 gets 5 on
// both sides.
test.each([
  [[3, 47], 5, true, { min: 0, max: 50, interval: 10 }],
  [[3, 47], 5, false, { min: 0, max: 50, interval: 10 }],
  [[1001, 1004], 5, false, { min: 1001, max: 1004, interval: 1 }],
  [[-0.12, 0.3], 5, true, { min: -0.2, max: 0.3, interval: 0.1 }],
  [[1, 2], 10, true, { min: 0, max: 2, interval: 1 }],
  [[], 5, true, { min: 0, max: 1, interval: 1 }],
  [[null, 7], 5, false, { min: 2, max: 12, interval: 2 }],
])(
  'the axis for %j, with room for %i steps, has ticks at round numbers',
  (values, maxSteps, hasZero, scale) => {
    expect(createValueScale(values, maxSteps, hasZero)).toEqual(scale)
  },
)

test('a peak stays visible if there are more categories than room', () => {
  // Taking every tenth category would miss the only peak, at index 437.
  const values = Array.from({ length: 1000 }, (_, index) => (index === 437 ? 9 : 1))
  const sample = sampleCategories([{ name: '', values }], 1000, 100)
  expect(sample).toHaveLength(100)
  expect(sample).toContain(437)
})

test('neighboring slices of a pie differ in color, even the last and the first', () => {
  // Three colors repeated over 4, 7, or 13 slices would end with the color they began with. Two
  // colors can't alternate around an odd number of slices.
  for (const colors of [undefined, ['#5d9cd3', '#eb7b3a', '#a5a5a5'], ['#43729b', '#c4d5ea']])
    for (const count of [2, 4, 7, 9, 13]) {
      const palette = chartColors(colors, count)
      expect(palette.filter((color, index) => color === palette[(index + 1) % count])).toEqual([])
    }
})

// Sizes 1, 1, and 2 make two quarters and a half, clockwise from the top. The point at 40, 40 is
// about 57 pixels from the center, outside the radius of 50.
test.each([
  [1, -1, 0],
  [1, 1, 1],
  [-1, 0, 2],
  [40, 40, -1],
])('%i pixels right of and %i below the center is slice %i', (x, y, slice) => {
  expect(sliceAt(x, y, 50, [1, 1, 2])).toBe(slice)
})

// Slice 0 now covers 80 to 170 degrees clockwise from the top. The point at 40, -1 is at about 89
// degrees, so it is in slice 0, but 40, -20 is at about 63 degrees, still in the last slice.
test.each([
  [40, -1, 0],
  [40, -20, 2],
  [1, -40, 2],
  [-10, 40, 1],
])(
  'if the pie starts at 80 degrees, %i pixels right of and %i below the center is slice %i',
  (x, y, slice) => {
    expect(sliceAt(x, y, 50, [1, 1, 2], 80)).toBe(slice)
  },
)
