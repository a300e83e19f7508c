import type { ValueFormat } from './fieldText'
import keyIn from './keyIn'

type Attributes = Record<string, unknown>

export interface CodedDomain {
  type?: string
  codedValues?: { code: unknown; name: string }[] | null
}

/** What a layer or its description says about its fields. */
export interface DescribedFields {
  fields?: { name: string; type?: string; domain?: CodedDomain | null; format?: ValueFormat | null }[] | null
  typeIdField?: string | null
  types?: SubType[] | null
}

export interface SubType {
  id: unknown
  name?: string
  /** By field name. "inherited" stands for the field's own domain. */
  domains?: Record<string, CodedDomain | null | undefined> | null
}

/**
 * The name of the code in a record's field. The domain of the record's subtype takes precedence over the field's own.
 */
export default function getCodedValueName(
  attributes: Attributes,
  name: string,
  { fields, typeIdField, types }: DescribedFields,
): string | undefined {
  const typeKey = typeIdField ? keyIn(attributes, typeIdField) : undefined
  const type = typeOf(attributes[typeKey ?? ''], types)
  if (type?.name && keyIn(attributes, name) === typeKey) return type.name
  return nameOf(attributes[name], domainOf(fieldOf(fields, name) ?? { name }, type))
}

/** The fields to request in order to show some of them. Names of codes depend on the subtype, so that is included. */
export function fieldsToRead(names: string[], { typeIdField }: DescribedFields): string[] {
  if (!names.length || names.includes('*') || !typeIdField) return names
  return [...new Set([...names, typeIdField])]
}

/** The domain of a field in records of a subtype. */
export function domainOf<D extends CodedDomain>(
  { name, domain }: { name: string; domain?: D | null },
  type?: { domains?: Record<string, D | null | undefined> | null },
): D | null {
  const subtypeDomain = type?.domains?.[name]
  return subtypeDomain && subtypeDomain.type !== 'inherited' ? subtypeDomain : (domain ?? null)
}

export function typeOf<T extends SubType>(id: unknown, types?: T[] | null): T | undefined {
  return types?.find((type) => String(type.id) === String(id))
}

export function nameOf(code: unknown, domain?: CodedDomain | null): string | undefined {
  return domain?.codedValues?.find((coded) => String(coded.code) === String(code))?.name
}

export function fieldOf<F extends { name: string }>(fields: F[] | null | undefined, name: string) {
  return (
    fields?.find((field) => field.name === name) ?? fields?.find((field) => isSameField(field.name, name))
  )
}

function isSameField(a: string, b: string): boolean {
  return a === b || a.toLowerCase() === b.toLowerCase()
}
