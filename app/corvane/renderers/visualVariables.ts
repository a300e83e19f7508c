/*
 * Connects the shared drawing rules to the page's colors and units. `variableFromJson` turns the
 * services' sizes into pixels, and `variableToJson` turns pixels, opacity and colors back into
 * their JSON form. The functions for values, colors and sizes pass their arguments on to the
 * rules, with the color math and view defined here where needed.
 */
import * as rules from 'rules/drawing/variables'
import Color from '../Color'
import type { Attributes } from '../graphic'
import { toPixels, toPoints } from '../symbols/units'

export type VariableKind = rules.Variable<Color>['type']
export type Stop = NonNullable<VisualVariable['stops']>[number]
/** How a feature's value affects its symbol. Sizes are in pixels. */
export interface VisualVariable extends rules.Variable<Color> {
  minSize?: number | VisualVariable
  maxSize?: number | VisualVariable
  legendOptions?: { title?: string; customValues?: number[]; [key: string]: unknown }
  [key: string]: unknown
}
export type Visuals = rules.Visuals<Color>

type JSONVariable = Record<string, unknown>

export const colorMath: rules.ColorMath<Color> = {
  interpolate(from, to, fraction) {
    // Blending can give fractions. Red, green and blue are rounded to whole numbers, but alpha
    // isn't, since it runs from 0 to 1.
    const { r, g, b, a } = Color.blendColors(from, to, fraction)
    return new Color([Math.round(r), Math.round(g), Math.round(b), a])
  },
  withOpacity: (color, opacity) => new Color([...color.toRgb(), opacity]),
}

export function variableFromJson(json: object): VisualVariable {
  return rules.readVariable(json, (color) => Color.fromJson(color), toPixels) as VisualVariable
}

export function variableToJson(variable: VisualVariable): JSONVariable {
  // `rest` still has the sizes in pixels, which the loop below overwrites with points. Properties
  // without a conversion pass through unchanged.
  const { type, colors, opacityValues, stops, ...rest } = variable
  const json: JSONVariable = { type: type === 'opacityInfo' ? 'transparencyInfo' : type, ...rest }
  if (colors) json.colors = colors.map((color) => color.toJson())
  if (opacityValues) json.transparencyValues = opacityValues.map(transparencyOf)
  for (const key of ['minSize', 'maxSize'] as const) {
    const size = variable[key]
    // A size of 0 is converted too, and 16 pixels become 12 points. A size that is itself a
    // variable is written by the same function.
    if (size != null) json[key] = typeof size === 'number' ? toPoints(size) : variableToJson(size)
  }
  // A stop gets only the converted properties that it has, and the null checks keep a size or
  // opacity of 0.
  if (stops)
    json.stops = stops.map(({ color, size, opacity, ...stop }) => ({
      ...stop,
      ...(color && { color: color.toJson() }),
      ...(size != null && { size: toPoints(size) }),
      ...(opacity != null && { transparency: transparencyOf(opacity) }),
    }))
  return json
}

function transparencyOf(opacity: number): number {
  // An opacity of 0.25 becomes 75. Finer steps than a whole percent are lost when a variable is
  // written and read again.
  return Math.round((1 - opacity) * 100)
}

/** Sizes are in pixels, at 96 per inch. */
export const viewAt = (scale: number): rules.View => ({ scale, unitsPerInch: 96 })

/** A feature's value for a variable; null if it has none. */
export function valueFor(variable: VisualVariable, attributes: Attributes): number | null {
  return rules.valueFor(variable, { attributes })
}

export function colorFor(variable: VisualVariable, value: number): Color | null {
  return rules.colorFor(variable, value, colorMath)
}

export function sizeFor(variable: VisualVariable, value: number, scale: number): number | null {
  return rules.sizeFor(variable, value, viewAt(scale))
}

/** The smallest and the largest size at a scale. */
export function sizeRangeAt(variable: VisualVariable, scale: number) {
  return rules.sizeRangeAt(variable, viewAt(scale))
}

export { dependsOnScale, isGroundLength, opacityFor, rotationFor } from 'rules/drawing/variables'
