import type { ServiceEntry } from '../../catalog/types'
import { home, type Item } from '../Items'

const types: Record<ServiceEntry['kinds'][number], string> = {
  MapServer: 'Map Service',
  FeatureServer: 'Feature Service',
  ImageServer: 'Image Service',
  StreamServer: 'Stream Service',
}

type Described = Pick<Item, 'id' | 'title' | 'type'> & Partial<Item>

/** Every published service is an item too, so that it can be found and picked in the portal. */
export default function serviceItems(services: ServiceEntry[]): Described[] {
  return services.flatMap(({ name, description, kinds, hosted, secured }) =>
    kinds.map((kind) => ({
      id: `${name.replaceAll('/', '-')}-${types[kind].replace(' ', '-')}`.toLowerCase(),
      title: titleOf(name),
      snippet: description,
      type: types[kind],
      typeKeywords: ['Data', 'Service', types[kind], ...(hosted ? ['Hosted Service'] : [])],
      url: `${home}${hosted ? '/demo' : ''}/server/rest/services/${name}/${kind}`,
      access: secured ? ('org' as const) : ('public' as const),
    })),
  )
}

/** "Planning/LandAndBuildings" reads "Land and Buildings". */
function titleOf(name: string): string {
  return name
    .slice(name.lastIndexOf('/') + 1)
    .replace(/(?<=[a-z])(?=[A-Z])/g, ' ')
    .replace(' And ', ' and ')
}
