import FilteringSelect from 'kesto/controls/FilteringSelect'
import type { Section } from '../controls'

const entries = ['Ålesund', 'Bergen', 'Málaga', 'São Paulo', 'Zürich'].map((label) => ({
  value: label,
  label,
}))

export default ((show) => {
  const [size, label] = [{ width: 260 }, 'Place']
  show('a few options', new FilteringSelect({ label, entries, value: 'Bergen' }), size)
  const parcels = Array.from({ length: 10_000 }, (_, index) => ({
    value: index,
    label: `Parcel ${index + 1}`,
  }))
  show('10,000 options', new FilteringSelect({ label, entries: parcels, placeholder: 'Parcel' }), size)
  show(
    'a value that is no longer in the list',
    new FilteringSelect({ label, entries, value: 'Kristiania' }),
    size,
  ).reportValidity()
  const pending = show('loading', new FilteringSelect({ label, value: 'Bergen', keepsUnlisted: true }), size)
  void pending.loadEntries(() => new Promise(() => {}))
}) satisfies Section
