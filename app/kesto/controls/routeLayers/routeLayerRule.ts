/*
 * Builds a rule in which services are the parents and route layers the leaves. Both async methods
 * strip trailing slashes first, because the type check and the layer's name depend on how the URL
 * ends.
 */
import ServiceBrowserRule from '../../ServiceBrowserRule'
import { removeSuffixSlashes } from '../../utils/texts'

/** Lists network analysis services and their route layers. */
export default function routeLayerRule(): ServiceBrowserRule {
  const rule = new ServiceBrowserRule({
    leafTypes: ['Route Layer'],
    serviceTypes: ['NAServer'],

    async getItem(url) {
      const address = removeSuffixSlashes(url)
      if (rule.isUrlEndWithServiceType(address)) return rule.defaultGetItem(address)
      const definition = await rule.getRestInfo(address)
      if (definition['layerType'] !== 'corvaneNAServerRouteLayer') return null
      // For a URL ending in NAServer/Route/, the slash is gone by now, so the name is Route and
      // not an empty string.
      return { name: address.split('/').at(-1)!, type: 'Route Layer', url: address, definition }
    },

    async getSubItemUrls(url) {
      const address = removeSuffixSlashes(url)
      if (!rule.isUrlEndWithServiceType(address)) return []
      const { routeLayers } = (await rule.getRestInfo(address)) as { routeLayers?: string[] }
      // A service without route layers has no sub-items.
      return (routeLayers ?? []).map((name) => `${address}/${name}`)
    },

    getIconImageName: ({ type }) => (type === 'Route Layer' ? 'line_layer1.png' : ''),
  })
  return rule
}
