import type { RelationshipEntry } from './types'

/** Creates one side of a one-to-many relationship. */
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
