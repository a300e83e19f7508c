import Chart, { type ChartData } from 'kesto/controls/Chart'
import type { Section } from '../controls'

const states =
  'Alabama Alaska Arizona Arkansas California Colorado Connecticut Delaware Florida Georgia'.split(' ')
const people = [3.2, 0.4, 5.9, 1.7, 35.1, 4.6, 2.1, 0.4, 13.8, 4.9].map((value) => value * 1e6)
const towns = [214, 52, 131, 203, 1022, 165, 88, 40, 623, 290].map((value) => value * 1e4)
const some: ChartData = {
  kind: 'column',
  label: 'People by state',
  categories: states,
  series: [{ name: 'People', values: people }],
}
const two = [...some.series, { name: 'Households', values: towns }]
const many = Array.from({ length: 100_000 }, (_, i) =>
  Math.round(5000 * (1 + Math.sin(i / 9000)) + ((i * 7919) % 900)),
)
const large = {
  label: '100,000 values',
  categories: many.map((_, index) => `Town ${index + 1}`),
  series: [{ name: 'People', values: many }],
}

export default ((show) => {
  const room = { width: 340, height: 260 }
  show('columns', new Chart(some), room)
  show('bars for two series', new Chart({ ...some, kind: 'bar', series: two }), room)
  show('lines', new Chart({ ...some, kind: 'line', series: two }), room)
  show('a pie', new Chart({ ...some, kind: 'pie' }), room)
  show(
    'with colors between two given ones',
    new Chart({ ...some, kind: 'pie', colors: ['#43729b', '#c4d5ea'] }),
    room,
  )
  show(
    'without axes',
    new Chart({ ...some, categoryAxis: { shown: false }, valueAxis: { shown: false } }),
    room,
  )
  show('100,000 columns', new Chart({ ...large, kind: 'column' }), room)
  show('100,000 columns that scroll', new Chart({ ...large, kind: 'column', categoryRoom: 16.5 }), room)
}) satisfies Section
