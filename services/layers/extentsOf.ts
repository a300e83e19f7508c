import type Database from '../database/Database'
import Extents from './Extents'

const instances = new WeakMap<Database, Extents>()

/** All operations on one database share the extents that were measured. */
export default function extentsOf(database: Database): Extents {
  const extents = instances.get(database) ?? new Extents(database)
  instances.set(database, extents)
  return extents
}
