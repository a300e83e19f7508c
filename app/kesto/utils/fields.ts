import fieldText, { type CodedDomain, type ValueFormat } from 'corvane/layers/fieldText'

export interface FieldInfo {
  name: string
  alias?: string
  type?: string
  domain?: CodedDomain | null
  format?: ValueFormat | null
}

type Attributes = Record<string, unknown>

export function getFieldInfoByFieldName<T extends FieldInfo>(fields: T[], name: string): T | undefined {
  return fields.find((field) => field.name === name)
}

/** An attribute formatted for display. Empty if `fields` doesn't describe its field. */
export function getBestDisplayValue(
  name: string,
  attributes: Attributes,
  fields: FieldInfo | FieldInfo[],
): string {
  const field = getFieldInfoByFieldName([fields].flat(), name)
  return field ? fieldText(attributes, name, { fields: [field] }) : ''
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

/** The type of symbol that the symbol choosers offer for a geometry type. */
export function getSymbolTypeByGeometryType(geometryType: string): 'marker' | 'line' | 'fill' | '' {
  const kind = getTypeByGeometryType(geometryType)
  return kind && ({ point: 'marker', polyline: 'line', polygon: 'fill' } as const)[kind]
}
