import writeAnswer from '../../requests/writeAnswer'
import decode from './decode'
import toCollection from './toCollection'

const answers = {
  read: (data: Uint8Array, contentType: string, isMercator: boolean) =>
    writeAnswer(toCollection(decode(data, contentType), isMercator)),
}
export default answers
