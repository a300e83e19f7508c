import RecordList from 'kesto/controls/RecordList'
import make from 'toolkit/make'
import type { Section } from '../controls'

const places = ['Harbour', 'Station', 'Old town', 'Airport', 'Park', 'Museum of the whole region']

export default ((show) => {
  const label = 'Places'
  const room = { width: 300 }
  const list = show('one at a time', new RecordList({ label, entries: places, show: String }), room)
  list.selected = ['Station']
  const several = new RecordList({ label, entries: places, multiple: true, show: String })
  show('several', several, room).selected = ['Harbour', 'Park']
  show('empty', new RecordList({ label, empty: 'Nothing was found here.', show: String }), room)
  const numbers = Array.from({ length: 10_000 }, (_, index) => index + 1)
  const lines = (index: number) => [
    make('b', '', { textContent: `Place ${index}` }),
    make('div', '', { textContent: `${index * 7} people` }),
  ]
  show(
    '10,000 places',
    new RecordList({ label, entries: numbers, show: lines, style: 'height: 240px' }),
    room,
  )
}) satisfies Section
