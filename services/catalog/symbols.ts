/** Symbols in the services' JSON form. */
export type Color = [red: number, green: number, blue: number, alpha: number]

export function marker(color: Color, size: number, outline: Color = [255, 255, 255, 255], width = 0.75) {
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

export function line(color: Color, width: number, style = 'corvaneSLSSolid') {
  return { type: 'corvaneSLS', style, color, width }
}

export function fill(color: Color, outline: Color, width = 0.5, style = 'corvaneSFSSolid') {
  return { type: 'corvaneSFS', style, color, outline: line(outline, width) }
}

export function simple(symbol: object, label = '', options: object = {}) {
  return { type: 'simple', symbol, label, description: '', ...options }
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
  options: object = {},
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
    ...options,
  }
}

/** Labels with text from a field, such as "[NAME]". */
export function labels(
  expression: string,
  color: Color,
  size: number,
  options: { placement?: string; minScale?: number; maxScale?: number } & TextOptions = {},
) {
  const { placement = 'corvaneServerPolygonPlacementAlwaysHorizontal', minScale = 0, maxScale = 0 } = options
  return {
    labelExpression: expression,
    labelPlacement: placement,
    useCodedValues: true,
    minScale,
    maxScale,
    symbol: textSymbol('', color, size, options),
  }
}

/** A symbol that draws a point as text. */
export function textSymbol(
  text: string,
  color: Color,
  size: number,
  { weight = 'normal', halo = [255, 255, 255, 220], haloSize = 1.5 }: TextOptions = {},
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

interface TextOptions {
  weight?: string
  halo?: Color
  haloSize?: number
}
