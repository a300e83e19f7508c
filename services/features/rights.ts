import type { EditRight } from '../catalog/types'
import { quote } from '../database/columns'
import type Database from '../database/Database'
import type { Context } from '../Endpoints'
import { rightsOf } from '../layers/describe'
import type { LayerCall, ServiceCall } from '../layers/layerOperation'
import ServiceFault from '../ServiceFault'
import type { Cells } from './writeRecord'

/** Throws if the user can't edit. */
export function requireEditor(context: Context, { service, user }: ServiceCall) {
  if (service.secured && !context.hasPrivilege(user, 'features:user:edit')) {
    throw new ServiceFault(403, 'You do not have permissions to edit.')
  }
}

/** Throws if the service allows none of these edits. */
export function requireRight({ service }: Pick<LayerCall, 'service'>, ...rights: EditRight[]) {
  if (rights.some((right) => rightsOf(service).includes(right))) return
  throw new ServiceFault(403, `Records in this layer can't be ${participles[rights[0]]}.`)
}

const participles: Record<EditRight, string> = { Create: 'added', Update: 'changed', Delete: 'deleted' }

/** Finds out which of the records belong to other users, if the service lets only their creators change them. */
export async function findRecordsOfOthers(
  database: Database,
  { service, layer, user }: Pick<LayerCall, 'service' | 'layer' | 'user'>,
  objectIds: number[],
): Promise<Set<number>> {
  const creator = layer.tracking?.creatorField
  if (!service.ownRecords || !creator || !objectIds.length) return new Set()
  const rows = await database.query<{ id: number }>(
    `SELECT "OBJECTID" AS id FROM ${quote(layer.table!)}
    WHERE "OBJECTID" = ANY($1::int[]) AND lower(${quote(creator)}) <> lower(coalesce($2::text, ''))`,
    [objectIds, user],
  )
  return new Set(rows.map(({ id }) => id))
}

/** Throws if the user would restore another user's record, and the service lets only creators change theirs. */
export function requireCreator({ service, layer, user }: LayerCall, { OBJECTID, ...cells }: Cells) {
  const creator = cells[layer.tracking?.creatorField ?? '']
  const isOwn = !creator || String(creator).toLowerCase() === (user ?? '').toLowerCase()
  if (service.ownRecords && !isOwn) throw notCreatorFault(Number(OBJECTID))
}

export function notCreatorFault(id: number): ServiceFault {
  return new ServiceFault(403, `Only the creator of record ${id} can change it.`)
}
