/*
 * Builds a small chart as an HTML string: an SVG picture that screen readers skip, then a list
 * with the same values as text. The chart type picks a drawing function, which gets the slices in
 * the caller's order and returns shapes for the fixed drawing area. Bars, columns and lines share
 * a scale that includes zero, while a pie shows shares of the total. Colors follow a slice's index
 * in the full list, so that shape and list item match; a line chart uses the first color
 * throughout.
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
const drawFunctions: Partial<Record<PopupMediaInfo['type'], (slices: Slice[]) => string>> = {
  piechart: drawPie,
  barchart: drawBars,
  columnchart: drawColumns,
  linechart: drawLine,
}

/** A small chart of some of a feature's values, with the same values as text below. */
export default function createChart(type: PopupMediaInfo['type'], slices: Slice[]): string {
  const draw = drawFunctions[type]
  // A type that has no drawing function gives an empty string, so the list is left out too.
  if (!draw) return ''
  const items = slices.map((slice, i) => {
    const color = getColor(type === 'linechart' ? 0 : i)
    return `<li style="--color: ${color}">${escapeHTML(getCaption(slice))}</li>`
  })
  return (
    `<svg viewBox="0 0 ${width} ${height}" width="${width}" height="${height}" aria-hidden="true">${draw(slices)}</svg>` +
    `<ul class="chartParts">${items.join('')}</ul>`
  )
}

function getColor(i: number): string {
  // The colors start again after the last one: index 8 gives 8 % 8 = 0, the first color.
  return colors[i % colors.length]!
}

function getCaption({ label, text }: Slice): string {
  return `${label}: ${text}`
}

function drawShape(tag: string, slice: Slice, i: number): string {
  // `tag` holds the element's name with its attributes, and the closing tag needs just the name
  // before the first space.
  return `<${tag} fill="${getColor(i)}"><title>${escapeHTML(getCaption(slice))}</title></${tag.split(' ')[0]}>`
}

function drawPie(slices: Slice[]): string {
  // Zero and negative values get no sector, but createChart still lists them as text.
  const positive = slices.filter(({ value }) => value > 0)
  const total = positive.reduce((sum, { value }) => sum + value, 0)
  const [x, y, r] = [width / 2, height / 2, height / 2 - 4]
  // An SVG arc can't draw a full circle.
  if (positive.length === 1)
    return drawShape(`circle cx="${x}" cy="${y}" r="${r}"`, positive[0]!, slices.indexOf(positive[0]!))
  // Starts at twelve o'clock. Since y grows downward in SVG, a growing angle runs clockwise.
  let angle = -Math.PI / 2
  const getPointOnCircle = () =>
    `${(x + r * Math.cos(angle)).toFixed(2)} ${(y + r * Math.sin(angle)).toFixed(2)}`
  return positive
    .map((slice) => {
      // getPointOnCircle reads the current `angle`, so the start has to be taken before the angle
      // moves on.
      const start = getPointOnCircle()
      angle += (slice.value / total) * 2 * Math.PI
      // Values 3 and 1 give shares 0.75 and 0.25, so flags 1 and 0. Without the flag, the larger
      // sector would take the short way round.
      const isLargeArc = slice.value / total > 0.5 ? 1 : 0
      return drawShape(
        `path d="M ${x} ${y} L ${start} A ${r} ${r} 0 ${isLargeArc} 1 ${getPointOnCircle()} Z"`,
        slice,
        slices.indexOf(slice),
      )
    })
    .join('')
}

/** The position of zero on an axis, and the length of one unit. */
function getScale(slices: Slice[], length: number) {
  const values = slices.map(({ value }) => value)
  const [low, high] = [Math.min(0, ...values), Math.max(0, ...values)]
  // Values 30 and -10 on a length of 240 give a step of 6 and zero at 60. If all values are zero,
  // the span counts as 1 to avoid dividing by zero.
  const step = length / (high - low || 1)
  return { zero: -low * step, step }
}

function drawBars(slices: Slice[]): string {
  const { zero, step } = getScale(slices, width)
  const slotSize = height / slices.length
  return slices
    .map((slice, i) => {
      const length = slice.value * step
      // A rect can't have a negative width, so a negative bar starts left of zero and ends there.
      const [x, y] = [zero + Math.min(0, length), i * slotSize + slotSize * 0.1]
      return drawShape(
        `rect x="${x}" y="${y}" width="${Math.abs(length)}" height="${slotSize * 0.8}"`,
        slice,
        i,
      )
    })
    .join('')
}

function drawColumns(slices: Slice[]): string {
  const { zero, step } = getScale(slices, height)
  const slotSize = width / slices.length
  return slices
    .map((slice, i) => {
      const length = slice.value * step
      // A positive column starts its own length above the zero line, a negative one at the line.
      const [x, y] = [i * slotSize + slotSize * 0.1, height - zero - Math.max(0, length)]
      return drawShape(
        `rect x="${x}" y="${y}" width="${slotSize * 0.8}" height="${Math.abs(length)}"`,
        slice,
        i,
      )
    })
    .join('')
}

function drawLine(slices: Slice[]): string {
  // Leaves 6 pixels free at the top and bottom, so that the dots with radius 4 aren't cut off.
  const { zero, step } = getScale(slices, height - 12)
  const slotSize = width / slices.length
  const points = slices.map(
    ({ value }, i) => [i * slotSize + slotSize / 2, height - 6 - zero - value * step] as const,
  )
  const path = `<polyline points="${points.join(' ')}" fill="none" stroke="${colors[0]}" stroke-width="2"/>`
  return (
    path +
    slices
      .map((slice, i) => drawShape(`circle cx="${points[i]![0]}" cy="${points[i]![1]}" r="4"`, slice, 0))
      .join('')
  )
}
