import { isSameOrigin } from 'toolkit/appUrl'
import { unreadable } from '../io/answer'
import exceptionIn from '../io/exceptionIn'
import openWithToken from '../io/openWithToken'
import request, { ServiceError } from '../request'
import { addProxy } from '../urlUtils'

/** Loads an image into an element, using the page's proxy rules and the server's token. */
export function loadPicture(image: HTMLImageElement, address: string): void {
  openWithToken(address, (own) => {
    image.src = addProxy(own)
  })
}

export const noPicture = 'The server did not return an image.'

/** Milliseconds that a server has to draw an image. */
const patience = 60_000

/** Loads an image, or fails with the server's message. Long parameter lists are posted. */
export async function fetchPicture(
  address: string,
  signal: AbortSignal,
): Promise<HTMLImageElement | ImageBitmap> {
  if (/^(data|blob):/.test(address)) return decode(address)
  let blob: Blob
  try {
    blob = await request<Blob>({ url: address, handleAs: 'blob', signal, timeout: patience })
  } catch (error) {
    // A server that denies scripts access to its responses may still let an element show its images.
    if (signal.aborted || error instanceof ServiceError || isSameOrigin(address)) throw error
    return decode(address)
  }
  if (!blob.type.startsWith('image/')) throw new ServiceError(await messageOf(blob))
  // An image element would show an incomplete image without an error, so only SVG images use one.
  if (!blob.type.startsWith('image/svg'))
    return createImageBitmap(blob).catch(() => {
      throw new ServiceError(unreadable)
    })
  const local = URL.createObjectURL(blob)
  try {
    return await decode(local)
  } finally {
    URL.revokeObjectURL(local)
  }
}

async function decode(address: string): Promise<HTMLImageElement> {
  const image = new Image()
  image.src = address
  await image.decode()
  return image
}

/** Services that can't draw an image respond with JSON, XML, or a web page. */
async function messageOf(blob: Blob): Promise<string> {
  const text = await blob.text()
  return /"message"\s*:\s*"([^"]+)"/.exec(text)?.[1] ?? exceptionIn(text) ?? noPicture
}
