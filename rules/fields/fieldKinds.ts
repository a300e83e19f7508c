export type FieldKind = 'string' | 'number' | 'date' | 'id' | 'data'

/** "data" is anything that users can't read. */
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

/** The kind of values in a field of a type such as "corvaneFieldTypeOID". */
export default function kindOf(type = ''): FieldKind {
  return kinds[type.replace(prefix, '')] ?? 'string'
}

export function typesOf(kind: FieldKind): string[] {
  return Object.keys(kinds).flatMap((name) => (kinds[name] === kind ? prefix + name : []))
}
