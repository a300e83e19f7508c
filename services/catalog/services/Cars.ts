import type { ServiceEntry } from '../types'

const service: ServiceEntry = {
  name: 'Cars',
  description: 'A thousand cars of a made-up town that tell every second where they are and how fast',
  copyright: 'Made-up records',
  kinds: ['StreamServer'],
  stream: 'cars',
  layers: [],
}
export default service
