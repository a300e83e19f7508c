import Chart, { type ChartData } from 'kesto/controls/Chart'
import type { Section } from '../controls'

const states =
  'Alabama Alaska Arizona Arkansas California Colorado Connecticut Delaware Florida Georgia'.split(' ')
const people = [3.2, 0.4, 5.9, 1.7, 35.1, 4.6, 2.1, 0.4, 13.8, 4.9].map((value) => value * 1e6)
const households = [214, 52, 131, 203, 1022, 165, 88, 40, 623, 290].map((value) => value * 1e4)
const basicData: ChartData = {
  kind: 'column',
  label: 'People by state',
  categories: states,
  series: [{ name: 'People', values: people }],
}
const twoSeries = [...basicData.series, { name: 'Households', values: households }]
const values = Array.from({ length: 100_000 }, (_, i) =>
  Math.round(5000 * (1 + Math.sin(i / 9000)) + ((i * 7919) % 900)),
)
const large = {
  label: '100,000 values',
  categories: values.map((_, index) => `Town ${index + 1}`),
  series: [{ name: 'People', values }],
}

export default ((show) => {
  const size = { width: 340, height: 260 }
  show('columns', new Chart(basicData), size)
  show('bars for two series', new Chart({ ...basicData, kind: 'bar', series: twoSeries }), size)
  show('lines', new Chart({ ...basicData, kind: 'line', series: twoSeries }), size)
  show('a pie', new Chart({ ...basicData, kind: 'pie' }), size)
  show(
    'with colors between two given ones',
    new Chart({ ...basicData, kind: 'pie', colors: ['#43729b', '#c4d5ea'] }),
    size,
  )
  show(
    'without axes',
    new Chart({ ...basicData, categoryAxis: { shown: false }, valueAxis: { shown: false } }),
    size,
  )
  show('100,000 columns', new Chart({ ...large, kind: 'column' }), size)
  show('100,000 columns that scroll', new Chart({ ...large, kind: 'column', categorySize: 16.5 }), size)
}) satisfies Section
