import { kinds, type Place, typeOf } from './Place'
import textOf from './textOf'

interface AnswerField {
  alias: string
  tell(place: Place, score: number): string | number
}

/** The fields that responses can include for a place. */
const fields: Record<string, AnswerField> = {
  Match_addr: { alias: 'Name or address', tell: nameOf },
  LongLabel: { alias: 'Name with address', tell: textOf },
  ShortLabel: { alias: 'Short name', tell: ({ name }) => name },
  Addr_type: { alias: 'Address type', tell: ({ kind }) => kinds[kind].addressType },
  Type: { alias: 'Place type', tell: typeOf },
  PlaceName: {
    alias: 'Place',
    tell: ({ kind, name }) => (kinds[kind].category === 'Address' ? '' : name),
  },
  StAddr: { alias: 'Street address', tell: streetAddressOf },
  City: { alias: 'City', tell: ({ kind, name, area }) => (kind === 'city' ? name : (area.city ?? '')) },
  Region: { alias: 'State or province', tell: ({ area }) => area.region ?? '' },
  RegionAbbr: { alias: 'State abbreviation', tell: ({ area }) => area.regionCode ?? '' },
  Postal: { alias: 'Postal code', tell: ({ area }) => area.postal ?? '' },
  Country: { alias: 'Country code', tell: ({ area }) => area.country ?? '' },
  CntryName: { alias: 'Country', tell: ({ area }) => area.countryName ?? '' },
  Score: { alias: 'Score', tell: (_, score) => score },
  X: { alias: 'Longitude', tell: ({ at }) => at[0] },
  Y: { alias: 'Latitude', tell: ({ at }) => at[1] },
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
export function attributesOf(place: Place, score: number, wanted = ''): Record<string, string | number> {
  const names = wanted.split(',').map((name) => name.trim().toLowerCase())
  const isAll = names.includes('*')
  return Object.fromEntries(
    Object.entries(fields)
      .filter(([name]) => isAll || names.includes(name.toLowerCase()))
      .map(([name, { tell }]) => [name, tell(place, score)]),
  )
}
