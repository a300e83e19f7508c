import writeJson from '../../requests/writeJson'
import decode from './decode'
import toCollection from './toCollection'

const handlers = {
  read: (data: Uint8Array, contentType: string, isMercator: boolean) =>
    writeJson(toCollection(decode(data, contentType), isMercator)),
}
export default handlers
