import type { Attributes, Color, MapSymbol, Renderer, VisualVariable } from './types'

/** The symbol that a renderer gives a feature; nothing where it leaves the feature out. */
export default function symbolFor(renderer: Renderer, attributes: Attributes): MapSymbol | undefined {
  const symbol = baseSymbol(renderer, attributes)
  if (!symbol || (!renderer.visualVariables?.length && !renderer.rotationExpression)) return symbol
  return withVariables(symbol, renderer, attributes)
}

/** All symbols that a renderer may give. */
export function symbolsOf(renderer: Renderer): (MapSymbol | null | undefined)[] {
  return [
    renderer.symbol,
    renderer.defaultSymbol,
    ...(renderer.uniqueValueInfos ?? []).map(({ symbol }) => symbol),
    ...(renderer.classBreakInfos ?? []).map(({ symbol }) => symbol),
  ]
}

/** The fields that a renderer reads. */
export function fieldsOf(renderer: Renderer): string[] {
  const variables = (renderer.visualVariables ?? []).flatMap(({ field, normalizationField }) => [
    field,
    normalizationField,
  ])
  const turned = /\[(\w+)\]/.exec(renderer.rotationExpression ?? '')?.[1]
  const fields = [
    renderer.field,
    renderer.field1,
    renderer.field2,
    renderer.field3,
    renderer.normalizationField,
    turned,
    ...variables,
    ...(renderer.fields ?? []).map(({ name }) => name),
  ]
  return [...new Set(fields.filter((field): field is string => !!field))]
}

const uniqueSymbols = new WeakMap<object, Map<string, MapSymbol>>()

function baseSymbol(renderer: Renderer, attributes: Attributes): MapSymbol | undefined {
  if (renderer.type === 'uniqueValue') {
    const infos = renderer.uniqueValueInfos ?? []
    let symbols = uniqueSymbols.get(infos)
    if (!symbols) {
      symbols = new Map(infos.map(({ value, symbol }) => [String(value), symbol]))
      uniqueSymbols.set(infos, symbols)
    }
    const fields = [renderer.field1 ?? renderer.field, renderer.field2, renderer.field3].filter(
      (field) => !!field,
    )
    const value = fields.map((field) => attributeOf(attributes, field!)).join(renderer.fieldDelimiter ?? ',')
    return symbols.get(value) ?? renderer.defaultSymbol ?? undefined
  }
  if (renderer.type === 'classBreaks') {
    const value = numberOf(attributes, renderer.field, renderer.normalizationField)
    const infos = renderer.classBreakInfos ?? []
    const lowest = renderer.minValue ?? infos[0]?.classMinValue ?? -Infinity
    const info =
      value === undefined || value < lowest
        ? undefined
        : infos.find(
            ({ classMinValue, classMaxValue }) =>
              value <= classMaxValue && value >= (classMinValue ?? -Infinity),
          )
    return info?.symbol ?? renderer.defaultSymbol ?? undefined
  }
  // Where a feature lies, for its name; its share of the picture is painted apart.
  if (renderer.type === 'heatmap') return { type: 'corvaneSMS', size: 0, color: null }
  if (renderer.type === 'dotDensity')
    return { type: 'corvaneSFS', color: renderer.backgroundColor, outline: renderer.outline }
  return renderer.symbol
}

function withVariables(symbol: MapSymbol, renderer: Renderer, attributes: Attributes): MapSymbol {
  const changed = structuredClone(symbol) as MapSymbol & { color?: Color; angle?: number }
  const hasOutline = 'outline' in changed && changed.outline
  for (const variable of renderer.visualVariables ?? []) {
    const value = numberOf(attributes, variable.field, variable.normalizationField)
    if (value === undefined) continue
    if (variable.type === 'sizeInfo') {
      const size = along(variable, value, ({ size }) => size, [variable.minSize, variable.maxSize])
      if (size === undefined) continue
      if (variable.target === 'outline' || changed.type === 'corvaneSFS' || changed.type === 'corvanePFS') {
        if (hasOutline) hasOutline.width = size
      } else if (changed.type === 'corvaneSMS') changed.size = size
      else if (changed.type === 'corvaneSLS') changed.width = size
      else if (changed.type === 'corvanePMS') {
        changed.width = (size * (changed.width ?? 1)) / (changed.height ?? changed.width ?? 1)
        changed.height = size
      }
    } else if (variable.type === 'colorInfo') changed.color = colorAt(variable, value) ?? changed.color
    else if (variable.type === 'rotationInfo') changed.angle = angleOf(value, variable.rotationType)
    else if (changed.color) {
      const opacity = along(
        variable,
        value,
        ({ opacity, transparency }) =>
          opacity ?? (transparency === undefined ? undefined : 1 - transparency / 100),
        variable.opacityValues ?? variable.transparencyValues?.map((value) => 1 - value / 100) ?? [],
      )
      if (opacity !== undefined) changed.color = [...changed.color.slice(0, 3), Math.round(opacity * 255)]
    }
  }
  const turned = /\[(\w+)\]/.exec(renderer.rotationExpression ?? '')?.[1]
  if (turned) changed.angle = angleOf(numberOf(attributes, turned) ?? 0, renderer.rotationType)
  return changed
}

/** Symbols turn to the left from the east; "geographic" values turn to the right from the north. */
function angleOf(value: number, type?: string): number {
  return type === 'arithmetic' ? value : -value
}

type Stop = NonNullable<VisualVariable['stops']>[number]

/** The number that a variable gives between its stops, or evenly between its ends. */
function along(
  { stops, minDataValue = 0, maxDataValue = 1 }: VisualVariable,
  value: number,
  read: (stop: Stop) => number | undefined,
  ends: (number | undefined)[],
): number | undefined {
  const points = stops?.length
    ? stops.map((stop) => ({ at: stop.value, is: read(stop) }))
    : ends.map((is, i) => ({
        at: minDataValue + ((maxDataValue - minDataValue) * i) / (ends.length - 1 || 1),
        is,
      }))
  const next = points.findIndex(({ at }) => at >= value)
  if (next <= 0) return points.at(next)?.is
  const [a, b] = [points[next - 1], points[next]]
  if (a.is === undefined || b.is === undefined) return
  return a.is + ((b.is - a.is) * (value - a.at)) / (b.at - a.at || 1)
}

function colorAt(variable: VisualVariable, value: number): Color | undefined {
  const colors = variable.stops?.map(({ color }) => color) ?? variable.colors
  if (!colors?.length) return
  const channels = [0, 1, 2, 3].map((channel) =>
    along(
      variable,
      value,
      ({ color }) => color?.[channel] ?? (channel === 3 ? 255 : undefined),
      colors.map((color) => color?.[channel] ?? 255),
    ),
  )
  return channels.every((channel) => channel !== undefined)
    ? channels.map((channel) => Math.round(channel!))
    : undefined
}

/** Renderers of the page may write a field in another case than the service. */
export function attributeOf(attributes: Attributes, field: string): Attributes[string] {
  if (field in attributes) return attributes[field]
  const name = Object.keys(attributes).find((key) => key.toLowerCase() === field.toLowerCase())
  return name === undefined ? undefined : attributes[name]
}

/** The field by which a renderer tells large features from small ones. */
export function weightField(renderer: Renderer): string | undefined {
  const sized = renderer.visualVariables?.find(({ type }) => type === 'sizeInfo')?.field
  return sized ?? (renderer.type === 'classBreaks' ? renderer.field : undefined)
}

export function weightOf(renderer: Renderer, attributes: Attributes): number | undefined {
  return numberOf(attributes, weightField(renderer))
}

export function numberOf(attributes: Attributes, field?: string, divisor?: string): number | undefined {
  const value = field ? attributeOf(attributes, field) : undefined
  if (value === null || value === undefined || !Number.isFinite(Number(value))) return
  if (!divisor) return Number(value)
  const by = Number(attributeOf(attributes, divisor))
  return by ? Number(value) / by : undefined
}
