import Reader from '../printing/Reader'
import ServiceFault from '../ServiceFault'
import type { FileValue, Run } from './Task'
import type { Uploads } from './uploads'

/** Loads a file for a task: an upload, or a URL that this server is allowed to request. */
export default async function openFile(run: Run, uploads: Uploads, { itemID, url }: FileValue) {
  if (itemID) {
    const file = await uploads.get(itemID)
    if (!file) throw new ServiceFault(400, 'The uploaded file is no longer available. Upload it again.')
    return file
  }
  const { pathname } = new URL(url!)
  const name = pathname.slice(pathname.lastIndexOf('/') + 1)
  try {
    return { name, data: (await new Reader(run).read(url!)).data }
  } catch (error) {
    if (!(error instanceof ServiceFault) || run.signal.aborted) throw error
    throw new ServiceFault(error.code, `The file "${name}" can't be read. ${error.message}`)
  }
}
