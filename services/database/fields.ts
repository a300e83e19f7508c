import type { CodedValueDomain, Field, FieldTypeName, Tracking } from './Table'

/** The key of every table. */
export const objectId: Field = {
  name: 'OBJECTID',
  type: 'corvaneFieldTypeOID',
  alias: 'OBJECTID',
  nullable: false,
  editable: false,
}

export const globalId: Field = {
  name: 'GLOBALID',
  type: 'corvaneFieldTypeGlobalID',
  alias: 'Global ID',
  length: 38,
  nullable: false,
  editable: false,
}

type FieldOptions = Partial<Field>

export function text(name: string, alias: string, length = 100, options?: FieldOptions): Field {
  return { ...field('corvaneFieldTypeString', name, alias, options), length }
}

export function integer(name: string, alias: string, options?: FieldOptions): Field {
  return field('corvaneFieldTypeInteger', name, alias, options)
}

export function smallInteger(name: string, alias: string, options?: FieldOptions): Field {
  return field('corvaneFieldTypeSmallInteger', name, alias, options)
}

export function decimal(name: string, alias: string, options?: FieldOptions): Field {
  return field('corvaneFieldTypeDouble', name, alias, options)
}

export function date(name: string, alias: string, options?: FieldOptions): Field {
  return { ...field('corvaneFieldTypeDate', name, alias, options), length: 8 }
}

/** Creates a domain from codes and their names. */
export function coded(name: string, values: Record<string, string> | [number, string][]): CodedValueDomain {
  const pairs: [string | number, string][] = Array.isArray(values) ? values : Object.entries(values)
  return { type: 'codedValue', name, codedValues: pairs.map(([code, label]) => ({ code, name: label })) }
}

export const tracking: Tracking = {
  creatorField: 'CREATED_BY',
  creationDateField: 'CREATED_ON',
  editorField: 'EDITED_BY',
  editDateField: 'EDITED_ON',
}

export const trackingFields: Field[] = [
  text(tracking.creatorField, 'Created by', 128, { editable: false }),
  date(tracking.creationDateField, 'Created on', { editable: false }),
  text(tracking.editorField, 'Edited by', 128, { editable: false }),
  date(tracking.editDateField, 'Edited on', { editable: false }),
]

function field(type: FieldTypeName, name: string, alias: string, options: FieldOptions = {}): Field {
  return { name, type, alias, nullable: true, editable: true, ...options }
}
