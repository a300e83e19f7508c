import FilteringSelect from 'kesto/controls/FilteringSelect'
import type { Section } from '../controls'

const entries = ['Ålesund', 'Bergen', 'Málaga', 'São Paulo', 'Zürich'].map((label) => ({
  value: label,
  label,
}))

export default ((show) => {
  const [room, label] = [{ width: 260 }, 'Place']
  show('a few options', new FilteringSelect({ label, entries, value: 'Bergen' }), room)
  const many = Array.from({ length: 10_000 }, (_, index) => ({ value: index, label: `Parcel ${index + 1}` }))
  show('10,000 options', new FilteringSelect({ label, entries: many, placeholder: 'Parcel' }), room)
  show(
    'a value that is no longer in the list',
    new FilteringSelect({ label, entries, value: 'Kristiania' }),
    room,
  ).reportValidity()
  const late = show('loading', new FilteringSelect({ label, value: 'Bergen', keepsUnlisted: true }), room)
  void late.loadEntries(() => new Promise(() => {}))
}) satisfies Section
