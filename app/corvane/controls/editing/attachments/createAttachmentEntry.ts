import isSecondClick from 'toolkit/isSecondClick'
import make from 'toolkit/make'
import { substitute } from '../../../lang'
import type { AttachmentInfo } from '../../../layers/features/attachments'
import jsapi from '../../../nls/jsapi'
import createAttachmentLink from '../../createAttachmentLink'

/** Bytes. Larger images aren't downloaded for a preview. */
const maxPreviewSize = 12_000_000

/** An attachment in the list: a link with a preview and, if the user may delete the file, a button for that. */
export default function createAttachmentEntry(
  { id, name, url, objectId, contentType = '', size = 0 }: AttachmentInfo,
  onDelete: (() => unknown) | null,
  localFile?: File,
): HTMLElement {
  const entry = make('div', 'attachment', { id: `node_${objectId}_${id}`, role: 'listitem' })
  const link = createAttachmentLink({ url })
  const hasPreview = contentType.startsWith('image/') && size <= maxPreviewSize
  link.append(
    createPreview(hasPreview ? (localFile ?? url) : null),
    make('span', 'name', { textContent: name }),
  )
  entry.append(link)
  if (onDelete) {
    const { NLS_delete } = jsapi.widgets.attachmentEditor
    const label = substitute({ name }, NLS_delete)
    const button = make('button', 'deleteAttachment', { type: 'button', textContent: 'X', title: label })
    button.id = String(id)
    button.ariaLabel = label
    button.addEventListener('click', (event) => isSecondClick(event) || onDelete())
    entry.append(button)
  }
  return entry
}

/** A small preview of an image, or an icon for any other file. */
export function createPreview(source: File | string | null): HTMLElement {
  const frame = make('span', 'preview')
  const isFile = source instanceof File
  if (!source || (isFile && !source.type.startsWith('image/'))) return frame
  const url = isFile ? URL.createObjectURL(source) : source
  const image = make('img', '', { alt: '', loading: isFile ? 'eager' : 'lazy', decoding: 'async' })
  const releaseUrl = () => isFile && URL.revokeObjectURL(url)
  image.addEventListener('load', releaseUrl)
  // Browsers can't display the image formats of some phones.
  image.addEventListener('error', () => {
    releaseUrl()
    image.remove()
  })
  image.src = url
  frame.append(image)
  return frame
}
