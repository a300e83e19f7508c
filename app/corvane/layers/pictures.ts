import { isSameOrigin } from 'toolkit/appUrl'
import { unreadable } from '../io/answer'
import exceptionIn from '../io/exceptionIn'
import openWithToken from '../io/openWithToken'
import request, { ServiceError } from '../request'
import { addProxy } from '../urlUtils'

/** Has an image element load a picture, under the page's proxy rules and with the server's token. */
export function loadPicture(image: HTMLImageElement, address: string): void {
  openWithToken(address, (own) => {
    image.src = addProxy(own)
  })
}

export const noPicture = 'The server did not return an image.'

/** Milliseconds after which a server that draws nothing has failed. */
const patience = 60_000

/** Reads a picture, with what the server says when it gives none. Long parameter lists are posted. */
export async function fetchPicture(
  address: string,
  signal: AbortSignal,
): Promise<HTMLImageElement | ImageBitmap> {
  if (/^(data|blob):/.test(address)) return decode(address)
  let blob: Blob
  try {
    blob = await request<Blob>({ url: address, handleAs: 'blob', signal, timeout: patience })
  } catch (error) {
    // A server that lets nobody read its answers may still show its pictures.
    if (signal.aborted || error instanceof ServiceError || isSameOrigin(address)) throw error
    return decode(address)
  }
  if (!blob.type.startsWith('image/')) throw new ServiceError(await messageOf(blob))
  // An image element would show half a picture as if it were whole; drawings come only that way.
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

/** Services answer with a record or a page where they can't draw. */
async function messageOf(blob: Blob): Promise<string> {
  const text = await blob.text()
  return /"message"\s*:\s*"([^"]+)"/.exec(text)?.[1] ?? exceptionIn(text) ?? noPicture
}
