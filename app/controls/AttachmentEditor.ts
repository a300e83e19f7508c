import AttachmentEditor from 'corvane/controls/editing/AttachmentEditor'
import Graphic from 'corvane/graphic'
import FeatureLayer from 'corvane/layers/FeatureLayer'
import whenLoaded from 'corvane/layers/whenLoaded'
import type { Section } from '../controls'

export default (async (show) => {
  const layer = new FeatureLayer(
    `${location.origin}/demo/server/rest/services/CitizenRequests/FeatureServer/0`,
  )
  await whenLoaded(layer)
  const stored = new Graphic({ attributes: { [layer.objectIdField]: 1 } })
  show('the attachments of a feature', new AttachmentEditor(), { width: 350 }).showAttachments(stored, layer)
  show('for a feature that isn’t saved yet', new AttachmentEditor(), { width: 350 }).showAttachments(
    new Graphic(),
    layer,
  )
}) satisfies Section
