import type { FastifyInstance } from 'fastify'
import { parametersOf, registerReadOperation, registerWriteOperation, type UploadedFile } from '../Endpoints'
import { newId } from '../portal/Items'
import ServiceFault from '../ServiceFault'
import type Store from '../stores/Store'
import type { StoredFile } from '../stores/Store'
import type Stores from '../stores/Stores'
import visitorOf from '../visitorOf'

const megabyte = 1024 * 1024
/** The maximum size of a file, in megabytes. */
const maxMegabytes = 32

export type Uploads = Store<UploadedFile & StoredFile>

export function createUploads(stores: Stores): Uploads {
  return stores.temporaryStore('uploads', { size: 256 * megabyte, age: 6 * 3_600_000 })
}

/** Accepts files for the tasks of a service. */
export function registerUploads(server: FastifyInstance, url: string, uploads: Uploads) {
  registerReadOperation(server, `${url}/uploads/info`, () => ({ maxUploadFileSize: maxMegabytes }))
  registerWriteOperation(server, `${url}/uploads/upload`, async (request) => {
    const file = request.uploads.find(({ field }) => field === 'file')
    if (!file) throw new ServiceFault(400, 'The "file" is missing.')
    if (!file.data.length) throw new ServiceFault(400, `"${file.name}" is empty.`)
    if (file.data.length > maxMegabytes * megabyte)
      throw new ServiceFault(413, `"${file.name}" is too large. Files can have up to ${maxMegabytes} MB.`)
    const { description = '' } = parametersOf(request)
    const itemID = newId()
    await uploads.put({ [itemID]: { ...file, visitor: visitorOf(request) } })
    return {
      success: true,
      item: { itemID, itemName: file.name, description, date: Date.now(), committed: true },
    }
  })
}
