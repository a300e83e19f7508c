import type { ServiceEntry } from '../../catalog/types'
import { kindNames, wordsOf } from '../../pages/names'
import { networkAddress } from '../../routes/addresses'
import { home, type Item } from '../Items'

type Described = Pick<Item, 'id' | 'title' | 'type'> & Partial<Item>

/** Every published service is an item too, so that it can be found and picked in the portal. */
export default function serviceItems(services: ServiceEntry[]): Described[] {
  const published = services.flatMap(({ name, description, kinds, hosted, secured }) =>
    kinds.map((kind) => ({
      id: `${name.replaceAll('/', '-')}-${kindNames[kind].replaceAll(' ', '-')}`.toLowerCase(),
      title: wordsOf(name),
      snippet: description,
      type: kindNames[kind],
      typeKeywords: ['Data', 'Service', kindNames[kind], ...(hosted ? ['Hosted Service'] : [])],
      url: `${home}${hosted ? '/demo' : ''}/server/rest/services/${name}/${kind}`,
      access: secured ? ('org' as const) : ('public' as const),
    })),
  )
  return [...published, network]
}

const network: Described = {
  id: 'transportation-route-network-analysis-service',
  title: 'Route',
  snippet: 'Ways through the streets of the sample town, by car and on foot',
  type: kindNames.NAServer,
  typeKeywords: ['Data', 'Service', kindNames.NAServer],
  url: home + networkAddress,
}
