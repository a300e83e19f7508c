import type { SKRSContext2D } from '@napi-rs/canvas'
import { type LocaleOptions, numberFormat } from '../../rules/texts/formats'
import isRightToLeft from '../../rules/texts/isRightToLeft'
import metersOf from '../../rules/units/metersOf'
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

interface ScaleOptions {
  scale: number
  isScaleUniform: boolean
  sheetTexts: SheetTexts
  localeOptions: LocaleOptions
}

/** Writes the scale, and draws a metric scale bar above one in miles or feet. */
export default function drawScaleBar(
  context: SKRSContext2D,
  { left, top, width }: Box,
  size: number,
  { scale, isScaleUniform, sheetTexts, localeOptions }: ScaleOptions,
  { metricUnit, nonMetricUnit }: NonNullable<LayoutOptions['scaleBarOptions']>,
) {
  const { language } = localeOptions
  const align = isRightToLeft(language) ? 'right' : 'left'
  const text = fill(isScaleUniform ? sheetTexts.scale : sheetTexts.scaleInMiddle, {
    scale: `1:${numberFormat({ useGrouping: true }, localeOptions).format(Math.round(scale))}`,
  })
  writeLines(context, [text], { left, top, width, height: size }, { size: size * 1.1, bold: true, align })
  const meters = (width * 0.0254 * scale) / 72
  const barLine = top + size * (2 * lineHeight + 1.1)
  const thickness = size * 0.34
  const metric = unitFor(metricUnit, meters, ['corvaneKilometers', 'corvaneMeters'])
  const nonMetric = unitFor(nonMetricUnit, meters, ['corvaneMiles', 'corvaneFeet'])
  for (const [unit, isAbove] of [
    [metric, true],
    [nonMetric, false],
  ] as const) {
    const labelSize = size * 0.88
    const formatValue = (value: number, unit?: string) =>
      value.toLocaleString(language, {
        maximumSignificantDigits: 6,
        useGrouping: true,
        ...(unit && { style: 'unit', unit, unitDisplay: 'short' }),
      })
    const maxBarWidth = width - widthOf(formatValue(0.001, unit.name), { size: labelSize }) / 2
    const maxDistance = ((maxBarWidth / width) * meters) / unit.meters
    const step = roundStep(maxDistance)
    const count = Math.floor(maxDistance / step + 1e-9)
    const length = (step * unit.meters * width) / meters
    const barTop = isAbove ? barLine - thickness : barLine
    context.lineWidth = 0.5
    context.strokeStyle = context.fillStyle = ink
    for (let part = 0; part < count; part++) {
      if (part % 2 === (isAbove ? 0 : 1)) context.fillRect(left + part * length, barTop, length, thickness)
      context.strokeRect(left + part * length, barTop, length, thickness)
    }
    const labels = [0, count / 2, count].map((part) => ({ part, value: step * part }))
    const labelTop = isAbove ? barTop - labelSize * 1.25 : barTop + thickness + labelSize * 0.12
    for (const { part, value } of labels) {
      if (!Number.isInteger(part)) continue
      const number = formatValue(value)
      const label = part === count ? formatValue(value, unit.name) : number
      // Center the number at the end of its part. The unit follows it in reading direction.
      const numberWidth = widthOf(number, { size: labelSize })
      const x = part ? left + part * length - numberWidth / 2 : left
      const labelBox = { left: x, top: labelTop, width: numberWidth, height: 0 }
      writeLines(context, [label], labelBox, { size: labelSize, align })
    }
  }
}

/** The smaller unit if the larger one would only have fractions. */
function unitFor(name: string | undefined, meters: number, [large, small]: [UnitName, UnitName]) {
  const defaultUnit = meters < metersOf(large)! ? small : large
  const unit = name && Object.hasOwn(units, name) ? (name as UnitName) : defaultUnit
  return { meters: metersOf(unit)!, name: units[unit] }
}

/** The round step that covers most of a length when it's repeated two to five times. */
function roundStep(maxLength: number): number {
  const power = 10 ** Math.floor(Math.log10(maxLength))
  const steps = [0.2, 0.5, 1, 2]
    .map((step) => step * power)
    .filter((step) => maxLength / step >= 2 && maxLength / step < 6)
  const coveredLength = (step: number) => Math.floor(maxLength / step) * step
  return steps.reduce((best, step) => (coveredLength(step) >= coveredLength(best) ? step : best))
}
