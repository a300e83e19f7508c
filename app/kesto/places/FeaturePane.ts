import createAttachmentLink from 'corvane/controls/createAttachmentLink'
import PopupTemplate from 'corvane/controls/PopupTemplate'
import createRecordTemplate from 'corvane/controls/search/createRecordTemplate'
import type Graphic from 'corvane/graphic'
import type FeatureLayer from 'corvane/layers/FeatureLayer'
import type { AttachmentInfo } from 'corvane/layers/features/attachments'
import Control from 'toolkit/Control'
import make from 'toolkit/make'
import type { WebMapDetails } from './layerDetails'
import './css/featurePane.css'

/** Shows what a pop-up would show of a feature, with its attachments below. */
export default class FeaturePane extends Control {
  private attachments = make('div')

  constructor(
    private heading: string,
    private folderUrl: string,
  ) {
    super({ baseClass: 'kesto-feature-pane corvaneCTInfoContent' })
    this.domNode.hidden = true
  }

  show(feature: Graphic, layer: FeatureLayer, { popupInfo }: WebMapDetails): void {
    this.domNode.hidden = !popupInfo
    this.stopLoading(this.attachments)
    this.attachments.replaceChildren()
    if (!popupInfo) return
    const template = new PopupTemplate({ ...popupInfo, showAttachments: false })
    const content = createRecordTemplate(layer, template).getContent(feature) as HTMLElement
    this.domNode.replaceChildren(content)
    const section = content.querySelector('.attachmentsSection')
    if (!section || !popupInfo.showAttachments || !layer.hasAttachments) return
    section.classList.remove('hidden')
    section.append(this.attachments)
    // The heading is hidden as long as there is nothing below it.
    this.attachments.append(make('h4', 'corvaneCTAttachmentHeader', { textContent: this.heading }))
    void this.load(
      () => layer.queryAttachmentInfos(Number(feature.attributes[layer.objectIdField])),
      (found) => this.showAttachments(found),
      this.attachments,
    )
  }

  private showAttachments(found: AttachmentInfo[]): void {
    if (!found.length) return
    const list = make('div', 'corvaneCTThumbnailContainer')
    list.append(...found.map((info) => this.createThumbnail(info)))
    this.attachments.append(list)
  }

  private createThumbnail({ url, name, contentType }: AttachmentInfo): HTMLElement {
    const link = createAttachmentLink({ url }, 'corvaneCTAttachmentHolder')
    const icon = `${this.folderUrl}images/no-attachment.png`
    const isImage = !!contentType?.includes('image')
    const image = make('img', 'corvaneCTAttachmentImg', { src: isImage ? url : icon, alt: name })
    image.addEventListener('error', () => (image.src = icon), { once: true })
    link.append(image)
    // All other files have the same icon, so show the name.
    if (!isImage) link.append(make('span', '', { textContent: name, ariaHidden: 'true' }))
    return link
  }
}
