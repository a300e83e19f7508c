import type { FastifyInstance } from 'fastify'
import type { Context, Family } from '../Family'
import { isEditable } from '../layers/describe'
import { type LayerCall, layerOperation } from '../layers/layerOperation'
import ServiceFault from '../ServiceFault'
import applyEdits from './applyEdits'
import {
  addAttachment,
  deleteAttachments,
  listAttachments,
  sendAttachment,
  updateAttachment,
} from './attachments'

/** What feature services can do beyond reading: edits and attachments. */
const features: Family = (server, context) => {
  const record = '/:objectId(^\\d+$)'
  editing(server, context, '/applyEdits', applyEdits)
  editing(server, context, `${record}/addAttachment`, addAttachment)
  editing(server, context, `${record}/updateAttachment`, updateAttachment)
  editing(server, context, `${record}/deleteAttachments`, deleteAttachments)
  layerOperation(server, context, ['MapServer', 'FeatureServer'], `${record}/attachments`, (call) =>
    listAttachments(context, call),
  )
  layerOperation(
    server,
    context,
    ['MapServer', 'FeatureServer'],
    `${record}/attachments/:attachment(^\\d+$)`,
    (call) => sendAttachment(context, call),
  )
}
export default features

/** Changes nothing for a mere link: whoever edits posts. */
function editing(
  server: FastifyInstance,
  context: Context,
  path: string,
  handler: (context: Context, call: LayerCall) => unknown,
) {
  layerOperation(server, context, ['FeatureServer'], path, (call) => {
    const { service, layer, kind, request, user } = call
    if (!isEditable(service, kind) || !layer.table) throw new ServiceFault(403, 'The layer is not editable.')
    if (service.secured && !context.may(user, 'features:user:edit')) {
      throw new ServiceFault(403, 'You do not have permissions to edit.')
    }
    if (request.method !== 'POST') throw new ServiceFault(405, 'Edits must be posted.')
    return handler(context, call)
  })
}
