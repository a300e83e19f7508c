import type { SKRSContext2D } from '@napi-rs/canvas'
import { type LocaleOptions, numberFormat } from '../../rules/texts/formats'
import isRightToLeft from '../../rules/texts/isRightToLeft'
import metresOf from '../../rules/units/metresOf'
import type { LayoutOptions } from './definition'
import { fill, type SheetTexts } from './sheetTexts'
import { type Box, lineHeight, widthOf, writeLines } from './typeset'

const ink = '#1d2126'
/** The units' names in `Intl`. */
const units = {
  corvaneKilometers: 'kilometer',
  corvaneMeters: 'meter',
  corvaneMiles: 'mile',
  corvaneFeet: 'foot',
} as const
type UnitName = keyof typeof units

interface Scale {
  scale: number
  isEven: boolean
  words: SheetTexts
  localeOptions: LocaleOptions
}

/** Writes the scale, and draws a metric scale bar above one in miles or feet. */
export default function drawScaleBar(
  context: SKRSContext2D,
  { left, top, width }: Box,
  size: number,
  { scale, isEven, words, localeOptions }: Scale,
  { metricUnit, nonMetricUnit }: NonNullable<LayoutOptions['scaleBarOptions']>,
) {
  const { language } = localeOptions
  const align = isRightToLeft(language) ? 'right' : 'left'
  const text = fill(isEven ? words.scale : words.scaleInMiddle, {
    scale: `1:${numberFormat({ useGrouping: true }, localeOptions).format(Math.round(scale))}`,
  })
  writeLines(context, [text], { left, top, width, height: size }, { size: size * 1.1, bold: true, align })
  const metres = (width * 0.0254 * scale) / 72
  const middle = top + size * (2 * lineHeight + 1.1)
  const thickness = size * 0.34
  const metric = unitFor(metricUnit, metres, ['corvaneKilometers', 'corvaneMeters'])
  const other = unitFor(nonMetricUnit, metres, ['corvaneMiles', 'corvaneFeet'])
  for (const [unit, isAbove] of [
    [metric, true],
    [other, false],
  ] as const) {
    const labelSize = size * 0.88
    const textOf = (value: number, unit?: string) =>
      value.toLocaleString(language, {
        maximumSignificantDigits: 6,
        useGrouping: true,
        ...(unit && { style: 'unit', unit, unitDisplay: 'short' }),
      })
    const room = width - widthOf(textOf(0.001, unit.name), { size: labelSize }) / 2
    const longest = ((room / width) * metres) / unit.metres
    const step = roundStep(longest)
    const count = Math.floor(longest / step + 1e-9)
    const length = (step * unit.metres * width) / metres
    const barTop = isAbove ? middle - thickness : middle
    context.lineWidth = 0.5
    context.strokeStyle = context.fillStyle = ink
    for (let part = 0; part < count; part++) {
      if (part % 2 === (isAbove ? 0 : 1)) context.fillRect(left + part * length, barTop, length, thickness)
      context.strokeRect(left + part * length, barTop, length, thickness)
    }
    const texts = [0, count / 2, count].map((part) => ({ part, value: step * part }))
    const labelTop = isAbove ? barTop - labelSize * 1.25 : barTop + thickness + labelSize * 0.12
    for (const { part, value } of texts) {
      if (!Number.isInteger(part)) continue
      const number = textOf(value)
      const label = part === count ? textOf(value, unit.name) : number
      // Center the number at the end of its part. The unit follows it in reading direction.
      const wide = widthOf(number, { size: labelSize })
      const x = part ? left + part * length - wide / 2 : left
      const place = { left: x, top: labelTop, width: wide, height: 0 }
      writeLines(context, [label], place, { size: labelSize, align })
    }
  }
}

/** The smaller unit if the larger one would only have fractions. */
function unitFor(name: string | undefined, metres: number, [large, small]: [UnitName, UnitName]) {
  const usual = metres < metresOf(large)! ? small : large
  const unit = name && Object.hasOwn(units, name) ? (name as UnitName) : usual
  return { metres: metresOf(unit)!, name: units[unit] }
}

/** The round step that covers most of a length when it's repeated two to five times. */
function roundStep(longest: number): number {
  const power = 10 ** Math.floor(Math.log10(longest))
  const steps = [0.2, 0.5, 1, 2]
    .map((step) => step * power)
    .filter((step) => longest / step >= 2 && longest / step < 6)
  const reach = (step: number) => Math.floor(longest / step) * step
  return steps.reduce((best, step) => (reach(step) >= reach(best) ? step : best))
}
