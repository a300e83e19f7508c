/*
 * Makes renderers in the page from features and a definition of classes. The default function
 * first filters the features by the condition and then hands the rest to one of two creators,
 * chosen by the definition's type. One collects distinct values, and the other turns numbers into
 * ranges. Both get the symbol of each class from `createSymbol`, which needs the features only to
 * learn their geometry type.
 */
import { breaksOf, labelOf } from 'rules/drawing/breaks'
import readWhere from 'rules/where/readWhere'
import { locale } from 'toolkit/i18n'
import Color from '../Color'
import type Graphic from '../graphic'
import ClassBreaksRenderer from '../renderers/ClassBreaksRenderer'
import UniqueValueRenderer from '../renderers/UniqueValueRenderer'
import { fromJson } from '../symbols/jsonUtils'
import type MapSymbol from '../symbols/MapSymbol'
import SimpleFillSymbol from '../symbols/SimpleFillSymbol'
import SimpleLineSymbol from '../symbols/SimpleLineSymbol'
import SimpleMarkerSymbol from '../symbols/SimpleMarkerSymbol'
import type ClassBreaksDefinition from './ClassBreaksDefinition'
import type ClassificationDefinition from './ClassificationDefinition'
import type UniqueValueDefinition from './UniqueValueDefinition'

interface RendererOptions<Definition> {
  features: Graphic[]
  definition: Definition
}

/** Creates a symbol for each value that the features have, sorted by value. */
export function createUniqueValueRenderer({
  features,
  definition,
}: RendererOptions<UniqueValueDefinition>): UniqueValueRenderer {
  const [first, second, third] = definition.uniqueValueFields
  const delimiter = definition.fieldDelimiter ?? undefined
  const renderer = new UniqueValueRenderer(null, first, second, third, delimiter)
  // The keys are text, so the number 1 and the text "1" share a class, which keeps the value that
  // came last.
  const values = new Map<string, string | number>()
  for (const { attributes } of features) {
    // A feature that lacks any of the fields gets no class. Several values are joined with the
    // renderer's own delimiter, which also works if the definition doesn't set one.
    const parts = definition.uniqueValueFields.map((name) => attributes[name] as string | number | null)
    if (parts.some((part) => part == null)) continue
    const value = parts.length === 1 ? parts[0]! : parts.join(renderer.fieldDelimiter)
    values.set(String(value), value)
  }
  // Numeric comparison puts "2" before "10".
  const { compare } = new Intl.Collator(locale.current, { numeric: true })
  const sorted = [...values.values()].sort((a, b) => compare(String(a), String(b)))
  // Neighboring values get very different hues.
  const colors = sorted.map((_, index) => new Color(`hsl(${(index * 137.5) % 360}, 55%, 60%)`))
  renderer.infos = sorted.map((value, index) => ({
    value,
    label: String(value),
    symbol: createSymbol(definition, features, colors[index]!),
  }))
  return renderer
}

const [light, dark] = [new Color([222, 235, 247]), new Color([8, 69, 148])]

/** Creates a symbol for each range of the features' numbers. Null if they have no numbers. */
export function createClassBreaksRenderer({
  features,
  definition,
}: RendererOptions<ClassBreaksDefinition>): ClassBreaksRenderer | null {
  const { classificationField, normalizationField, normalizationType } = definition
  const { classificationMethod, breakCount, standardDeviationInterval } = definition
  const renderer = new ClassBreaksRenderer(null, classificationField!)
  renderer.normalizationType = normalizationType
  renderer.normalizationField = normalizationField ?? undefined
  // The total has to be set before the numbers are read from the renderer below. Missing values
  // count as 0.
  if (normalizationType === 'percent-of-total')
    renderer.normalizationTotal = features.reduce(
      (sum, { attributes }) => sum + Number(attributes[classificationField!] ?? 0),
      0,
    )
  // Comparing with null keeps features whose number is 0.
  const numbers = features.map((feature) => renderer._valueIn(feature)).filter((value) => value !== null)
  // The ranges below need a smallest number to start from.
  if (!numbers.length) return null
  // Without a comparison function, numbers would be sorted as text, with 10 before 9.
  const sorted = numbers.sort((a, b) => a - b)
  const breaks = breaksOf(sorted, classificationMethod, breakCount, standardDeviationInterval)
  // Each break is the upper limit of a class, and the previous break is its lower limit. With a
  // smallest number of 3 and the breaks 10, 20 and 30, the classes are 3 to 10, 10 to 20 and 20 to
  // 30.
  renderer.infos = breaks.map((maxValue, index) => {
    const minValue = breaks[index - 1] ?? sorted[0]!
    // Three classes get the weights 0, 0.5 and 1. A single class would divide 0 by 0, so it gets
    // 0.
    const color = Color.blendColors(light, dark, breaks.length > 1 ? index / (breaks.length - 1) : 0)
    return {
      minValue,
      maxValue,
      label: labelOf(minValue, maxValue),
      symbol: createSymbol(definition, features, color),
    }
  })
  return renderer
}

function createSymbol(
  { baseSymbol }: ClassificationDefinition,
  features: Graphic[],
  color: Color,
): MapSymbol {
  // The first feature with a geometry decides for all. Without any geometry, the symbol is a
  // marker.
  const type = features.find(({ geometry }) => geometry)?.geometry?.type
  const outline = new SimpleLineSymbol('solid', 'white', 0.7)
  // The base symbol is rebuilt from its JSON for each class, because setting the color on the
  // definition's own symbol would make the classes share one object.
  const symbol =
    fromJson(baseSymbol?.toJson()) ??
    (type === 'polyline'
      ? new SimpleLineSymbol('solid', null, 2)
      : type === 'polygon' || type === 'extent'
        ? new SimpleFillSymbol('solid', outline)
        : new SimpleMarkerSymbol('circle', 9, outline))
  return symbol.setColor(color)
}

/** Creates a renderer for the features that meet a condition. Null if they have no values. */
export default function generateRenderer(
  features: Graphic[],
  definition: ClassificationDefinition,
  where?: string | null,
): UniqueValueRenderer | ClassBreaksRenderer | null {
  const matches = readWhere(where ?? '')
  // Filtering comes first, so totals, limits and values depend only on the matching features.
  const matching = features.filter(({ attributes }) => matches(attributes))
  if (definition.type === 'classBreaksDef')
    return createClassBreaksRenderer({ features: matching, definition: definition as ClassBreaksDefinition })
  return createUniqueValueRenderer({ features: matching, definition: definition as UniqueValueDefinition })
}
