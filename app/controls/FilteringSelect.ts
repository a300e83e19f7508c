import FilteringSelect from 'kesto/controls/FilteringSelect'
import type { Section } from '../controls'

const entries = ['Ålesund', 'Bergen', 'Málaga', 'São Paulo', 'Zürich'].map((label) => ({
  value: label,
  label,
}))

export default ((show) => {
  const [room, label] = [{ width: 260 }, 'Place']
  show('one of a few', new FilteringSelect({ label, entries, value: 'Bergen' }), room)
  const many = Array.from({ length: 10_000 }, (_, index) => ({ value: index, label: `Parcel ${index + 1}` }))
  show('one of 10,000', new FilteringSelect({ label, entries: many, placeholder: 'Parcel' }), room)
  show(
    'no longer in the list',
    new FilteringSelect({ label, entries, value: 'Kristiania' }),
    room,
  ).reportValidity()
  const late = show(
    'on their way',
    new FilteringSelect({ label, value: 'Bergen', keepsUnlisted: true }),
    room,
  )
  void late.loadEntries(() => new Promise(() => {}))
}) satisfies Section
