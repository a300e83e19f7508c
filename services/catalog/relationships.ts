import type { RelationshipEntry } from './types'

/** Between one record and the many that belong to it. */
const relate =
  (role: RelationshipEntry['role']) =>
  (id: number, name: string, relatedTableId: number, keyField: string, relatedKeyField = keyField) => ({
    id,
    name,
    relatedTableId,
    role,
    cardinality: 'corvaneRelCardinalityOneToMany' as const,
    keyField,
    relatedKeyField,
  })

export const toMany = relate('corvaneRelRoleOrigin')
export const toOne = relate('corvaneRelRoleDestination')
