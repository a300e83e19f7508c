/** Symbols in the services' JSON form. */
export type Colour = [red: number, green: number, blue: number, alpha: number]

export function marker(color: Colour, size: number, outline: Colour = [255, 255, 255, 255], width = 0.75) {
  return {
    type: 'corvaneSMS',
    style: 'corvaneSMSCircle',
    color,
    size,
    angle: 0,
    xoffset: 0,
    yoffset: 0,
    outline: line(outline, width),
  }
}

export function line(color: Colour, width: number, style = 'corvaneSLSSolid') {
  return { type: 'corvaneSLS', style, color, width }
}

export function fill(color: Colour, outline: Colour, width = 0.5, style = 'corvaneSFSSolid') {
  return { type: 'corvaneSFS', style, color, outline: line(outline, width) }
}

export function simple(symbol: object, label = '', more: object = {}) {
  return { type: 'simple', symbol, label, description: '', ...more }
}

/** A renderer with a symbol for each value of a field. */
export function uniqueValues(
  field: string,
  values: [value: string | number, label: string, symbol: object][],
  other?: object,
) {
  return {
    type: 'uniqueValue',
    field1: field,
    field2: null,
    field3: null,
    fieldDelimiter: ', ',
    defaultSymbol: other ?? null,
    defaultLabel: other ? 'Other' : null,
    uniqueValueInfos: values.map(([value, label, symbol]) => ({
      value: String(value),
      label,
      symbol,
      description: '',
    })),
  }
}

/** A renderer with a symbol for each range of a field. A range begins where the previous one ends. */
export function classBreaks(
  field: string,
  from: number,
  classes: [to: number, label: string, symbol: object][],
  more: object = {},
) {
  return {
    type: 'classBreaks',
    field,
    minValue: from,
    classBreakInfos: classes.map(([to, label, symbol], index) => ({
      classMinValue: index ? classes[index - 1][0] : from,
      classMaxValue: to,
      label,
      symbol,
      description: '',
    })),
    ...more,
  }
}

/** Labels with text from a field, such as "[NAME]". */
export function labels(
  expression: string,
  color: Colour,
  size: number,
  more: { placement?: string; minScale?: number; maxScale?: number } & WordsOptions = {},
) {
  const { placement = 'corvaneServerPolygonPlacementAlwaysHorizontal', minScale = 0, maxScale = 0 } = more
  return {
    labelExpression: expression,
    labelPlacement: placement,
    useCodedValues: true,
    minScale,
    maxScale,
    symbol: words('', color, size, more),
  }
}

/** A symbol that draws a point as text. */
export function words(
  text: string,
  color: Colour,
  size: number,
  { weight = 'normal', halo = [255, 255, 255, 220], haloSize = 1.5 }: WordsOptions = {},
) {
  return {
    type: 'corvaneTS',
    ...(text && { text }),
    color,
    verticalAlignment: 'middle',
    horizontalAlignment: 'center',
    haloColor: halo,
    haloSize,
    font: { family: 'Arial', size, style: 'normal', weight, decoration: 'none' },
  }
}

interface WordsOptions {
  weight?: string
  halo?: Colour
  haloSize?: number
}
