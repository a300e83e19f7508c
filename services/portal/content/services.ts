import type { ServiceEntry } from '../../catalog/types'
import { kindNames, wordsOf } from '../../pages/names'
import { home, type Item } from '../Items'

type Described = Pick<Item, 'id' | 'title' | 'type'> & Partial<Item>

/** Every published service is an item too, so that it can be found and picked in the portal. */
export default function serviceItems(services: ServiceEntry[]): Described[] {
  return services.flatMap(({ name, description, kinds, hosted, secured }) =>
    kinds.map((kind) => ({
      id: `${name.replaceAll('/', '-')}-${kindNames[kind].replace(' ', '-')}`.toLowerCase(),
      title: wordsOf(name),
      snippet: description,
      type: kindNames[kind],
      typeKeywords: ['Data', 'Service', kindNames[kind], ...(hosted ? ['Hosted Service'] : [])],
      url: `${home}${hosted ? '/demo' : ''}/server/rest/services/${name}/${kind}`,
      access: secured ? ('org' as const) : ('public' as const),
    })),
  )
}
