import text from './generated/geographic.txt?raw'

const ranges = text
  .trim()
  .split(' ')
  .map((range) => {
    const [first, last = first] = range.split('-').map(Number)
    return [first!, last!] as const
  })

/** Whether the system of this id has longitudes and latitudes for coordinates. */
export function isGeographicId(wkid: number): boolean {
  return ranges.some(([first, last]) => wkid >= first && wkid <= last)
}
