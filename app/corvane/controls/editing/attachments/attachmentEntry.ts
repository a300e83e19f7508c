import isSecondClick from 'toolkit/isSecondClick'
import make from 'toolkit/make'
import { substitute } from '../../../lang'
import type { AttachmentInfo } from '../../../layers/features/attachments'
import jsapi from '../../../nls/jsapi'
import attachmentLink from '../../attachmentLink'

/** Bytes. Larger images aren't downloaded for a preview. */
const largest = 12_000_000

/** An attachment in the list: a link with a preview and, if the user may delete the file, a button for that. */
export default function attachmentEntry(
  { id, name, url, objectId, contentType = '', size = 0 }: AttachmentInfo,
  remove: (() => unknown) | null,
  ownFile?: File,
): HTMLElement {
  const entry = make('div', 'attachment', { id: `node_${objectId}_${id}`, role: 'listitem' })
  const link = attachmentLink({ url })
  const isPicture = contentType.startsWith('image/') && size <= largest
  link.append(preview(isPicture ? (ownFile ?? url) : null), make('span', 'name', { textContent: name }))
  entry.append(link)
  if (remove) {
    const { NLS_delete } = jsapi.widgets.attachmentEditor
    const label = substitute({ name }, NLS_delete)
    const mark = make('button', 'deleteAttachment', { type: 'button', textContent: 'X', title: label })
    mark.id = String(id)
    mark.ariaLabel = label
    mark.addEventListener('click', (event) => isSecondClick(event) || remove())
    entry.append(mark)
  }
  return entry
}

/** A small preview of an image, or an icon for any other file. */
export function preview(source: File | string | null): HTMLElement {
  const frame = make('span', 'preview')
  const isFile = source instanceof File
  if (!source || (isFile && !source.type.startsWith('image/'))) return frame
  const address = isFile ? URL.createObjectURL(source) : source
  const picture = make('img', '', { alt: '', loading: isFile ? 'eager' : 'lazy', decoding: 'async' })
  const done = () => isFile && URL.revokeObjectURL(address)
  picture.addEventListener('load', done)
  // Browsers can't display the image formats of some phones.
  picture.addEventListener('error', () => {
    done()
    picture.remove()
  })
  picture.src = address
  frame.append(picture)
  return frame
}
