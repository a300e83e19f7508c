export type FieldKind = 'string' | 'number' | 'date' | 'id' | 'data'

/** "data" is nothing that a person could read. */
const kinds: Record<string, FieldKind> = {
  String: 'string',
  Date: 'date',
  SmallInteger: 'number',
  Integer: 'number',
  Single: 'number',
  Double: 'number',
  OID: 'id',
  GlobalID: 'id',
  GUID: 'id',
  Geometry: 'data',
  Blob: 'data',
  Raster: 'data',
  XML: 'data',
}

const prefix = 'corvaneFieldType'

/** What a field of a type such as "corvaneFieldTypeOID" holds. */
export default function kindOf(type = ''): FieldKind {
  return kinds[type.replace(prefix, '')] ?? 'string'
}

export function typesOf(kind: FieldKind): string[] {
  return Object.keys(kinds).flatMap((name) => (kinds[name] === kind ? prefix + name : []))
}
