/*
 * Builds a rule that leads from a network analysis service to its route layers: getSubItemUrls
 * derives layer URLs from the service's definition, and getItem turns a URL into an item. Both use
 * the rule itself, so they must not run before its constructor has returned.
 */
import ServiceBrowserRule from '../../ServiceBrowserRule'
import { removeSuffixSlashes } from '../../utils/texts'

/** Lists network analysis services and their route layers. */
export default function createRouteLayerRule(): ServiceBrowserRule {
  const rule = new ServiceBrowserRule({
    leafTypes: ['Route Layer'],
    serviceTypes: ['NAServer'],

    async getItem(url) {
      const serviceUrl = removeSuffixSlashes(url)
      if (rule.isUrlEndWithServiceType(serviceUrl)) return rule.defaultGetItem(serviceUrl)
      const definition = await rule.getRestInfo(serviceUrl)
      // Other kinds of layers in the service give null, which readItems leaves out without logging
      // a failure.
      if (definition['layerType'] !== 'corvaneNAServerRouteLayer') return null
      return { name: serviceUrl.split('/').at(-1)!, type: 'Route Layer', url: serviceUrl, definition }
    },

    async getSubItemUrls(url) {
      const serviceUrl = removeSuffixSlashes(url)
      if (!rule.isUrlEndWithServiceType(serviceUrl)) return []
      const { routeLayers } = (await rule.getRestInfo(serviceUrl)) as { routeLayers?: string[] }
      return (routeLayers ?? []).map((name) => `${serviceUrl}/${name}`)
    },

    getIconImageName: ({ type }) => (type === 'Route Layer' ? 'line_layer1.png' : ''),
  })
  return rule
}
