import type { ServiceEntry } from '../../catalog/types'
import locators from '../../geocode/locators'
import { kindNames, titleOf } from '../../pages/titles'
import processing from '../../processing/services'
import { networkService } from '../../routes/urls'
import { type Item, placeholderOrigin } from '../Items'

type ServiceItem = Pick<Item, 'id' | 'title' | 'type'> & Partial<Item>

interface Service extends Pick<ServiceEntry, 'name' | 'description' | 'hosted' | 'secured'> {
  kinds: string[]
}

/** Every published service is also an item, so that users can find and select it in the portal. */
export default function serviceItems(published: ServiceEntry[]): ServiceItem[] {
  return [...published, ...tools].flatMap(({ name, description, kinds, hosted, secured }) =>
    kinds.map((kind) => ({
      id: `${name.replaceAll('/', '-')}-${kindNames[kind].replaceAll(' ', '-')}`.toLowerCase(),
      title: titleOf(name),
      snippet: description,
      type: kindNames[kind],
      typeKeywords: ['Data', 'Service', kindNames[kind], ...(hosted ? ['Hosted Service'] : [])],
      url: `${placeholderOrigin}${hosted ? '/demo' : ''}/server/rest/services/${name}/${kind}`,
      access: secured ? ('org' as const) : ('public' as const),
    })),
  )
}

/** Services that calculate something and have no layers. */
const tools: Service[] = [
  {
    name: networkService,
    description: 'Routes along the streets of the sample town, by car or on foot',
    kinds: ['NAServer'],
  },
  {
    name: 'Utilities/Geometry',
    description: 'Measures, projects and edits geometries',
    kinds: ['GeometryServer'],
  },
  ...Object.entries(locators).map(([name, { description }]) => ({
    name,
    description,
    kinds: ['GeocodeServer'],
  })),
  ...processing.map(({ name, description }) => ({ name, description, kinds: ['GPServer'] })),
]
