/** People with red-green color blindness can distinguish these, too. */
const standard = ['#3b82c4', '#e69f00', '#2a9d8f', '#c8553d', '#8e6bbf', '#8a95a3', '#d9c33c', '#1f5a8a']

type RGB = number[]

/**
 * Returns `count` colors: steps between two given ones, or a longer list that repeats. Each repetition is lighter or
 * darker, so that neighbors differ where the list starts again.
 */
export default function chartColors(colors: string[] | undefined, count: number): string[] {
  const given = colors?.length ? colors : standard
  if (given.length === 2) {
    const [from, to] = given.map(read) as [RGB, RGB]
    return Array.from({ length: count }, (_, index) => write(mix(from, to, index / Math.max(1, count - 1))))
  }
  return Array.from({ length: count }, (_, index) => {
    const color = given[index % given.length]!
    const turn = Math.floor(index / given.length)
    if (!turn || given.length === 1) return color
    const shade = turn % 2 ? [255, 255, 255] : [0, 0, 0]
    return write(mix(read(color), shade, 0.3 + 0.15 * (Math.floor((turn - 1) / 2) % 3)))
  })
}

function read(color: string): RGB {
  return [1, 3, 5].map((at) => Number.parseInt(color.slice(at, at + 2), 16))
}

function write(color: RGB): string {
  return '#' + color.map((part) => Math.round(part).toString(16).padStart(2, '0')).join('')
}

function mix(from: RGB, to: RGB, part: number): RGB {
  return from.map((value, index) => value + (to[index]! - value) * part)
}
