import type { ServiceEntry } from '../types'

const service: ServiceEntry = {
  name: 'SnowPloughs',
  description: 'Where the snow ploughs of a made-up town are this second, and what they do',
  copyright: 'Made-up records',
  kinds: ['StreamServer'],
  stream: 'ploughs',
  layers: [],
}
export default service
