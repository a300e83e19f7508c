import { localizeDate, localizeNumber } from './texts'

export interface CodedValue {
  code: string | number
  name: string
}

export interface FieldInfo {
  name: string
  alias?: string
  type?: string
  domain?: { type?: string; codedValues?: CodedValue[] } | null
}

type Attributes = Record<string, unknown>

export function getFieldInfoByFieldName<T extends FieldInfo>(fields: T[], name: string): T | undefined {
  return fields.find((field) => field.name === name)
}

/** An attribute as a person reads it: dates and numbers in the page's locale, coded values by their names. */
export function getBestDisplayValue(
  name: string,
  attributes: Attributes,
  fields: FieldInfo | FieldInfo[],
): string {
  const field = getFieldInfoByFieldName([fields].flat(), name)
  if (!field) return ''
  const value = attributes[name]
  if (value == null) return ''
  if (field.type === 'corvaneFieldTypeDate')
    return localizeDate(new Date(Number.parseInt(String(value), 10))) ?? ''
  if (typeof value !== 'number') return String(value)
  if (field.domain?.type !== 'codedValue') return localizeNumber(value) ?? ''
  return field.domain.codedValues?.find((coded) => coded.code === value)?.name ?? ''
}

export function getBestDisplayAttributes(
  attributes: Attributes,
  fields: FieldInfo[],
): Record<string, string> {
  return Object.fromEntries(
    Object.keys(attributes).map((name) => [name, getBestDisplayValue(name, attributes, fields)]),
  )
}

const kinds: Record<string, 'point' | 'polyline' | 'polygon'> = {
  corvaneGeometryPoint: 'point',
  corvaneGeometryMultipoint: 'point',
  corvaneGeometryPolyline: 'polyline',
  corvaneGeometryPolygon: 'polygon',
  corvaneGeometryEnvelope: 'polygon',
}

export function getTypeByGeometryType(geometryType: string): 'point' | 'polyline' | 'polygon' | '' {
  return kinds[geometryType] ?? ''
}

/** The kind of symbol that the symbol choosers offer for it. */
export function getSymbolTypeByGeometryType(geometryType: string): 'marker' | 'line' | 'fill' | '' {
  const kind = getTypeByGeometryType(geometryType)
  return kind && ({ point: 'marker', polyline: 'line', polygon: 'fill' } as const)[kind]
}
