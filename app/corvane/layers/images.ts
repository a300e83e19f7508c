import { isSameOrigin } from 'toolkit/appUrl'
import findExceptionText from '../io/findExceptionText'
import openWithToken from '../io/openWithToken'
import { unreadableMessage } from '../io/readResponse'
import request, { ServiceError } from '../request'
import { addProxy } from '../urlUtils'

/** Loads an image into an element, using the page's proxy rules and the server's token. */
export function loadImage(image: HTMLImageElement, url: string): void {
  openWithToken(url, (urlWithToken) => {
    image.src = addProxy(urlWithToken)
  })
}

export const noImage = 'The server did not return an image.'

/** Milliseconds that a server has to draw an image. */
const imageTimeout = 60_000

/** Loads an image, or fails with the server's message. Long parameter lists are posted. */
export async function fetchImage(
  imageUrl: string,
  signal: AbortSignal,
): Promise<HTMLImageElement | ImageBitmap> {
  if (/^(data|blob):/.test(imageUrl)) return decode(imageUrl)
  let blob: Blob
  try {
    blob = await request<Blob>({ url: imageUrl, handleAs: 'blob', signal, timeout: imageTimeout })
  } catch (error) {
    // A server that denies scripts access to its responses may still let an element show its images.
    if (signal.aborted || error instanceof ServiceError || isSameOrigin(imageUrl)) throw error
    return decode(imageUrl)
  }
  if (!blob.type.startsWith('image/')) throw new ServiceError(await messageOf(blob))
  // An image element would show an incomplete image without an error, so only SVG images use one.
  if (!blob.type.startsWith('image/svg'))
    return createImageBitmap(blob).catch(() => {
      throw new ServiceError(unreadableMessage)
    })
  const blobUrl = URL.createObjectURL(blob)
  try {
    return await decode(blobUrl)
  } finally {
    URL.revokeObjectURL(blobUrl)
  }
}

async function decode(url: string): Promise<HTMLImageElement> {
  const image = new Image()
  image.src = url
  await image.decode()
  return image
}

/** Services that can't draw an image respond with JSON, XML, or a web page. */
async function messageOf(blob: Blob): Promise<string> {
  const text = await blob.text()
  return /"message"\s*:\s*"([^"]+)"/.exec(text)?.[1] ?? findExceptionText(text) ?? noImage
}
