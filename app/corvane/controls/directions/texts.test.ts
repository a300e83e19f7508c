import { expect, it, test, vi } from 'vitest'
import units from '../../units'
import boldText from './boldText'
import formatCost from './formatCost'
import JobQueue from './JobQueue'
import { formatDistance, formatTime } from './measures'
import { formatRouteName, replaceStopNames } from './sentNames'

test.each([
  [12.346, 'MILES', 'MILES', true, '12.35 miles'],
  [0.004, 'MILES', 'MILES', false, ''],
  [1, 'MILES', 'KILOMETERS', false, '1.61 km'],
  [1.5, 'KILOMETERS', 'METERS', false, '1,500 m'],
  [1, 'KILOMETERS', 'FEET', false, '3,280.84 ft'],
  [1.852, 'KILOMETERS', 'NAUTICAL_MILES', false, '1 nmi'],
  [3, 'YARDS', 'YARDS', true, '3 yards'],
] as const)('converts %d %s to %s', (length, from, unit, isLong, text) => {
  expect(formatDistance(length, { from: units[from], unit: units[unit], isLong })).toBe(text)
})

test.each([
  [0.4, ''],
  [0.6, '1 min'],
  [59.7, '1 h'],
  [125, '2 h 5 min'],
])('shows %d minutes as "%s"', (minutes, text) => expect(formatTime(minutes)).toBe(text))

const sentStops = [
  { name: 'Elm_1000', address: 'Elm', key: 1 },
  { name: 'DWWP_1001', address: 'DWWP', key: 2 },
  { name: 'Elm_10002', address: 'Elm', key: 3 },
]

test.each([
  ['Elm_1000 - Elm_10002', 'Elm — Elm'],
  ['Elm_1000 - DWWP_1001', 'Elm — Via'],
  ['Route 7', 'Route 7'],
])('the route %s is called %s', (name, text) => expect(formatRouteName(name, sentStops, 'Via')).toBe(text))

test.each([
  ['Finish at Elm_10002, on the left', 'Finish at Elm, on the left', 3],
  ['Start at Elm_1000', 'Start at Elm', 1],
  ['Go on', 'Go on', undefined],
])('the text "%s" becomes "%s"', (text, expected, key) => {
  const { text: replaced, stop } = replaceStopNames(text, sentStops)
  expect([replaced, stop?.key]).toEqual([expected, key])
})

it('shows names in bold, and never treats them as markup', () => {
  const node = document.createElement('p')
  node.append(...boldText('Turn left on <b>A (x)</b> to A', ['A (x)', 'A', '']))
  expect(node.textContent).toBe('Turn left on <b>A (x)</b> to A')
  expect([...node.children].map((child) => child.outerHTML.replace(' class=""', ''))).toEqual([
    '<strong dir="auto">A (x)</strong>',
    '<strong dir="auto">A</strong>',
  ])
})

it('shows the length and time of a route for a travel mode, or else all totals', () => {
  const cost = (name: string, unit: string) => ({
    name,
    usageType: 'corvaneNAUTCost',
    units: `corvaneNAU${unit}`,
  })
  const network = [cost('Miles', 'Miles'), cost('TravelTime', 'Minutes')]
  const totals = { Name: 'x', Total_TravelTime: 61, Total_Miles: 10, Total_Oneway: 1 }
  const travelMode = { name: 'Car', distanceAttributeName: 'Miles', timeAttributeName: 'TravelTime' }
  const unit = units.KILOMETERS
  expect(formatCost(totals, network, { travelMode, unit })).toBe('Car to nearby stops: 16.09 km · 1 h 1 min')
  expect(formatCost(totals, network, { travelMode: null, unit })).toBe(
    'to nearby stops: 1 h 1 min · 10.000 miles',
  )
  expect(formatCost({}, network, { travelMode: null, unit })).toBe('')
})

it('runs jobs one after another, even if one fails', async () => {
  const onBusyChange = vi.fn()
  const queue = new JobQueue(onBusyChange)
  const done: number[] = []
  const slow = queue.add(() =>
    new Promise<void>((resolve) => setTimeout(resolve, 20)).then(() => done.push(1)),
  )
  const failing = queue.add(() => {
    done.push(2)
    throw new Error('no')
  })
  const last = queue.add(() => done.push(3))
  await expect(failing).rejects.toThrow('no')
  await Promise.all([slow, last])
  expect(done).toEqual([1, 2, 3])
  await vi.waitFor(() => expect(onBusyChange.mock.calls).toEqual([[true], [false]]))
})
