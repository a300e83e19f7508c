import type Database from '../database/Database'
import Extents from './Extents'

const known = new WeakMap<Database, Extents>()

/** All operations on one database share the extents that were measured. */
export default function extentsOf(database: Database): Extents {
  const extents = known.get(database) ?? new Extents(database)
  known.set(database, extents)
  return extents
}
