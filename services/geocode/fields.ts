import { kinds, type Place, typeOf } from './Place'
import textOf from './textOf'

interface ResponseField {
  alias: string
  getValue(place: Place, score: number): string | number
}

/** The fields that responses can include for a place. */
const fields: Record<string, ResponseField> = {
  Match_addr: { alias: 'Name or address', getValue: nameOf },
  LongLabel: { alias: 'Name with address', getValue: textOf },
  ShortLabel: { alias: 'Short name', getValue: ({ name }) => name },
  Addr_type: { alias: 'Address type', getValue: ({ kind }) => kinds[kind].addressType },
  Type: { alias: 'Place type', getValue: typeOf },
  PlaceName: {
    alias: 'Place',
    getValue: ({ kind, name }) => (kinds[kind].category === 'Address' ? '' : name),
  },
  StAddr: { alias: 'Street address', getValue: streetAddressOf },
  City: { alias: 'City', getValue: ({ kind, name, area }) => (kind === 'city' ? name : (area.city ?? '')) },
  Region: { alias: 'State or province', getValue: ({ area }) => area.region ?? '' },
  RegionAbbr: { alias: 'State abbreviation', getValue: ({ area }) => area.regionCode ?? '' },
  Postal: { alias: 'Postal code', getValue: ({ area }) => area.postal ?? '' },
  Country: { alias: 'Country code', getValue: ({ area }) => area.country ?? '' },
  CntryName: { alias: 'Country', getValue: ({ area }) => area.countryName ?? '' },
  Score: { alias: 'Score', getValue: (_, score) => score },
  X: { alias: 'Longitude', getValue: ({ at }) => at[0] },
  Y: { alias: 'Latitude', getValue: ({ at }) => at[1] },
}
export default fields

/** For a sight this is only its name, because its address is a separate field. */
export function nameOf(place: Place): string {
  return place.kind === 'sight' ? place.name : textOf(place)
}

export function streetAddressOf({ kind, name, address }: Place): string {
  return kinds[kind].category === 'Address' ? name : (address ?? '')
}

/** The values of the requested fields; "*" requests all. */
export function attributesOf(place: Place, score: number, outFields = ''): Record<string, string | number> {
  const names = outFields.split(',').map((name) => name.trim().toLowerCase())
  const isAll = names.includes('*')
  return Object.fromEntries(
    Object.entries(fields)
      .filter(([name]) => isAll || names.includes(name.toLowerCase()))
      .map(([name, { getValue }]) => [name, getValue(place, score)]),
  )
}
