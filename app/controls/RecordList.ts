import RecordList from 'kesto/controls/RecordList'
import make from 'toolkit/make'
import type { Section } from '../controls'

const places = ['Harbour', 'Station', 'Old town', 'Airport', 'Park', 'Museum of the whole region']

export default ((show) => {
  const label = 'Places'
  const size = { width: 300 }
  const list = show('one at a time', new RecordList({ label, entries: places, renderEntry: String }), size)
  list.selected = ['Station']
  const several = new RecordList({ label, entries: places, multiple: true, renderEntry: String })
  show('several', several, size).selected = ['Harbour', 'Park']
  show('empty', new RecordList({ label, empty: 'Nothing was found here.', renderEntry: String }), size)
  const numbers = Array.from({ length: 10_000 }, (_, index) => index + 1)
  const renderLines = (index: number) => [
    make('b', '', { textContent: `Place ${index}` }),
    make('div', '', { textContent: `${index * 7} people` }),
  ]
  show(
    '10,000 places',
    new RecordList({ label, entries: numbers, renderEntry: renderLines, style: 'height: 240px' }),
    size,
  )
}) satisfies Section
