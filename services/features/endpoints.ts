import type { FastifyInstance } from 'fastify'
import type { EditRight } from '../catalog/types'
import type { Context, Endpoints } from '../Endpoints'
import { isEditable } from '../layers/describe'
import { type LayerCall, registerLayerAction, registerLayerOperation } from '../layers/layerOperation'
import { readIds } from '../layers/parameters'
import ServiceFault from '../ServiceFault'
import applyEdits from './applyEdits'
import {
  addAttachment,
  addPortraits,
  deleteAttachments,
  listAttachments,
  removeLeftovers,
  sendAttachment,
  updateAttachment,
} from './attachments'
import { findRecordsOfOthers, notCreatorFault, requireEditor, requireRight } from './rights'

/** What feature services offer besides reading: edits and attachments. */
const endpoints: Endpoints = async (server, context) => {
  await removeLeftovers(context)
  await addPortraits(context)
  const record = '/:objectId(^\\d+$)'
  registerEdit(server, context, '/applyEdits', applyEdits)
  registerEdit(server, context, `${record}/addAttachment`, withRights(addAttachment, 'Create', 'Update'))
  registerEdit(server, context, `${record}/updateAttachment`, withRights(updateAttachment, 'Update'))
  registerEdit(server, context, `${record}/deleteAttachments`, withRights(deleteAttachments, 'Update'))
  registerLayerOperation(server, context, ['MapServer', 'FeatureServer'], `${record}/attachments`, (call) =>
    listAttachments(context, call),
  )
  registerLayerOperation(
    server,
    context,
    ['MapServer', 'FeatureServer'],
    `${record}/attachments/:attachment(^\\d+$)`,
    (call) => sendAttachment(context, call),
  )
}
export default endpoints

/**
 * Attachments are part of their record. Users who can only add records can also add attachments, but not change them.
 */
function withRights(
  handler: (context: Context, call: LayerCall) => unknown,
  ...rights: EditRight[]
): typeof handler {
  return async (context, call) => {
    requireRight(call, ...rights)
    const { objectId } = call.request.params as { objectId: string }
    const [id] = readIds(objectId, 'objectId')
    if ((await findRecordsOfOthers(context.database, call, [id])).size) throw notCreatorFault(id)
    return handler(context, call)
  }
}

function registerEdit(
  server: FastifyInstance,
  context: Context,
  path: string,
  handler: (context: Context, call: LayerCall) => unknown,
) {
  registerLayerAction(server, context, ['FeatureServer'], path, (call) => {
    const { service, layer, kind } = call
    if (!isEditable(service, kind) || !layer.table) throw new ServiceFault(403, 'The layer is not editable.')
    requireEditor(context, call)
    return handler(context, call)
  })
}
