/*
 * Builds HTML with an SVG chart and a list that repeats the values as text. `chart` picks a
 * drawing function by type, and each function turns slices into shapes through `part`. A slice's
 * index in the full list gives its color in both places, except in line charts, which have one
 * color. Bars, columns and lines share `scaleOf`, which places zero so that negative values fit.
 */
import { escapeHTML } from 'toolkit/template'
import type { PopupMediaInfo } from './PopupInfo'

export interface Slice {
  label: string
  value: number
  text: string
}

const colors = ['#3b78c3', '#e08a2e', '#4c9f70', '#c44e52', '#8172b2', '#937860', '#da8bc3', '#8c8c8c']
const [width, height] = [240, 140]
const kinds: Partial<Record<PopupMediaInfo['type'], (slices: Slice[]) => string>> = {
  piechart: pie,
  barchart: bars,
  columnchart: columns,
  linechart: line,
}

/** A small chart of some of a feature's values, with the same values as text below. */
export default function chart(type: PopupMediaInfo['type'], slices: Slice[]): string {
  const draw = kinds[type]
  // Types without a drawing function, such as "image", give no markup at all.
  if (!draw) return ''
  const names = slices.map((slice, i) => {
    const color = colorOf(type === 'linechart' ? 0 : i)
    return `<li style="--color: ${color}">${escapeHTML(nameOf(slice))}</li>`
  })
  return (
    `<svg viewBox="0 0 ${width} ${height}" width="${width}" height="${height}" aria-hidden="true">${draw(slices)}</svg>` +
    `<ul class="chartParts">${names.join('')}</ul>`
  )
}

function colorOf(i: number): string {
  // Colors repeat after the last one, so the ninth slice looks like the first.
  return colors[i % colors.length]!
}

function nameOf({ label, text }: Slice): string {
  return `${label}: ${text}`
}

function part(element: string, slice: Slice, i: number): string {
  // `element` is a tag name with its attributes. The part before the first space closes the tag,
  // and the title becomes the shape's tooltip.
  return `<${element} fill="${colorOf(i)}"><title>${escapeHTML(nameOf(slice))}</title></${element.split(' ')[0]}>`
}

function pie(slices: Slice[]): string {
  // Zero and negative values have no share of a circle and appear only in the list. Colors
  // therefore use the index in `slices`: of the values 5, 0 and 3, the last keeps the third color.
  const all = slices.filter(({ value }) => value > 0)
  const total = all.reduce((sum, { value }) => sum + value, 0)
  const [x, y, r] = [width / 2, height / 2, height / 2 - 4]
  // An SVG arc can't draw a full circle.
  if (all.length === 1) return part(`circle cx="${x}" cy="${y}" r="${r}"`, all[0]!, slices.indexOf(all[0]!))
  // Starts at the top. Because y points down in SVG, growing angles run clockwise.
  let angle = -Math.PI / 2
  const at = () => `${(x + r * Math.cos(angle)).toFixed(2)} ${(y + r * Math.sin(angle)).toFixed(2)}`
  return all
    .map((slice) => {
      // `at` reads the current angle, so the start has to be taken before the angle advances.
      const start = at()
      angle += (slice.value / total) * 2 * Math.PI
      // An arc of more than half a turn needs the large-arc flag. With the values 3 and 1, the
      // first spans 270° and gets 1.
      const large = slice.value / total > 0.5 ? 1 : 0
      return part(
        `path d="M ${x} ${y} L ${start} A ${r} ${r} 0 ${large} 1 ${at()} Z"`,
        slice,
        slices.indexOf(slice),
      )
    })
    .join('')
}

/** The position of zero on an axis, and the length of one unit. */
function scaleOf(slices: Slice[], length: number) {
  const values = slices.map(({ value }) => value)
  const [low, high] = [Math.min(0, ...values), Math.max(0, ...values)]
  // Values of -10 and 30 on a length of 240 give a step of 6 and put zero at 60. If all values are
  // zero, dividing by 1 avoids `NaN`.
  const step = length / (high - low || 1)
  return { zero: -low * step, step }
}

function bars(slices: Slice[]): string {
  const { zero, step } = scaleOf(slices, width)
  const room = height / slices.length
  return slices
    .map((slice, i) => {
      const long = slice.value * step
      // Negative bars end at zero instead of starting there. A tenth of the room stays free on
      // both sides.
      const [x, y] = [zero + Math.min(0, long), i * room + room * 0.1]
      return part(`rect x="${x}" y="${y}" width="${Math.abs(long)}" height="${room * 0.8}"`, slice, i)
    })
    .join('')
}

function columns(slices: Slice[]): string {
  const { zero, step } = scaleOf(slices, height)
  const room = width / slices.length
  return slices
    .map((slice, i) => {
      const long = slice.value * step
      // Zero is measured from the bottom, but y from the top. For -10 and 30, zero is 35 and the
      // step 3.5, so the columns start at 105 and 0.
      const [x, y] = [i * room + room * 0.1, height - zero - Math.max(0, long)]
      return part(`rect x="${x}" y="${y}" width="${room * 0.8}" height="${Math.abs(long)}"`, slice, i)
    })
    .join('')
}

function line(slices: Slice[]): string {
  // Leaves 6 pixels at the top and bottom, so that circles with a radius of 4 aren't cut off.
  const { zero, step } = scaleOf(slices, height - 12)
  const room = width / slices.length
  const points = slices.map(
    ({ value }, i) => [i * room + room / 2, height - 6 - zero - value * step] as const,
  )
  // Each point is an array that turns into "x,y" when joined, which is the form `points` expects.
  const path = `<polyline points="${points.join(' ')}" fill="none" stroke="${colors[0]}" stroke-width="2"/>`
  return (
    path +
    slices
      .map((slice, i) => part(`circle cx="${points[i]![0]}" cy="${points[i]![1]}" r="4"`, slice, 0))
      .join('')
  )
}
