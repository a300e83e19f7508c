import type { GeocodeCall } from './Operation'

/** The fields of an address, in the order in which people write them. */
export const addressFields = {
  Address: 'Address or Place',
  City: 'City',
  Region: 'State or Province',
  Postal: 'Postal Code',
  CountryCode: 'Country',
}

export const singleLine = 'SingleLine'

const singleLineNames = [singleLine.toLowerCase(), 'single line input']

/** The text to search for, from the single line or the separate fields; undefined if the request has neither. */
export default function addressText(values: GeocodeCall['parameters']): string | undefined {
  const line = singleLineNames.map((name) => values[name]).find((text) => text !== undefined)
  if (line !== undefined) return line
  const parts = Object.keys(addressFields).map((name) => values[name.toLowerCase()])
  if (parts.every((part) => part === undefined)) return
  return parts.filter((part) => part?.trim()).join(', ')
}
