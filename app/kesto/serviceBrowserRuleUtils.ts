import ServiceBrowserRule, { type RestInfo, type ServiceBrowserItem } from './ServiceBrowserRule'
import { getTypeByGeometryType } from './utils/fields'
import { isFeaturelayerUrlSupportQuery, isImageServiceSupportQuery } from './utils/layers'
import { removeSuffixSlashes } from './utils/texts'

type GeometryKind = 'point' | 'polyline' | 'polygon'
type Icon = string | [closed: string, open: string]

const kinds: GeometryKind[] = ['point', 'polyline', 'polygon']
const serviceIcon: Icon = ['mapserver_close.png', 'mapserver_open.png']
const layerIcons = { point: 'point_layer1.png', polyline: 'line_layer1.png', polygon: 'polygon_layer1.png' }

/** Creates the rules for browsing services directories. */
const serviceBrowserRuleUtils = {
  /** For map and feature services, with their tables and with layers of some types of geometry. */
  getFeaturelayerServiceBrowserRule(types?: string[] | null, isSupportQuery?: boolean): ServiceBrowserRule {
    const requested = kinds.filter((kind) => types?.includes(kind))
    const accepted = requested.length ? requested : kinds
    const accepts = (url: string, { type, geometryType = '', capabilities }: RestInfo) => {
      if (type === 'Group Layer') return true
      const kind = getTypeByGeometryType(geometryType)
      if (type !== 'Table' && !(type === 'Feature Layer' && kind && accepted.includes(kind))) return false
      return !isSupportQuery || isFeaturelayerUrlSupportQuery(url, capabilities)
    }
    const rule = new ServiceBrowserRule({
      leafTypes: ['Feature Layer', 'Table'],
      serviceTypes: ['MapServer', 'FeatureServer'],

      async getItem(url) {
        const cleanUrl = removeSuffixSlashes(url)
        if (rule.isUrlEndWithServiceType(cleanUrl)) return rule.defaultGetItem(cleanUrl)
        const definition = await rule.getRestInfo(cleanUrl)
        if (!accepts(cleanUrl, definition)) return null
        return { name: definition.name ?? '', type: definition.type!, url: cleanUrl, definition }
      },

      async getSubItemUrls(url) {
        const cleanUrl = removeSuffixSlashes(url)
        const { type, layers, subLayers } = (await rule.getRestInfo(cleanUrl)) as LayerTree
        if (rule.isUrlEndWithServiceType(cleanUrl)) {
          const topLayers = (layers ?? []).filter(
            ({ parentLayerId }) => parentLayerId == null || parentLayerId < 0,
          )
          return topLayers.map(({ id }) => `${cleanUrl}/${id}`)
        }
        if (type !== 'Group Layer') return []
        return (subLayers ?? []).map(({ id }) => `${getServiceUrl(cleanUrl)}/${id}`)
      },

      getIconImageName({ type, definition }, isOpen) {
        const icons: Record<string, Icon> = {
          MapServer: serviceIcon,
          FeatureServer: serviceIcon,
          'Group Layer': ['group_layer1.png', 'group_layer2.png'],
          Table: 'table.png',
        }
        if (type !== 'Feature Layer') return selectIcon(icons[type], isOpen)
        const kind = getTypeByGeometryType(definition.geometryType ?? '')
        return kind && layerIcons[kind]
      },
    })
    return rule
  },

  /** For geoprocessing services and their tasks. */
  getGpServiceBrowserRule(): ServiceBrowserRule {
    const rule = new ServiceBrowserRule({
      leafTypes: ['GPTask'],
      serviceTypes: ['GPServer'],

      async getItem(url) {
        const cleanUrl = removeSuffixSlashes(url)
        if (rule.isUrlEndWithServiceType(cleanUrl)) return rule.defaultGetItem(cleanUrl)
        const definition = await rule.getRestInfo(cleanUrl)
        const name = (definition['displayName'] as string | undefined) || (definition.name ?? '')
        return { name, type: 'GPTask', url: cleanUrl, definition }
      },

      async getSubItemUrls(url) {
        const cleanUrl = removeSuffixSlashes(url)
        if (!rule.isUrlEndWithServiceType(cleanUrl)) return []
        const { tasks } = (await rule.getRestInfo(cleanUrl)) as { tasks?: string[] }
        return (tasks ?? []).map((task) => `${cleanUrl}/${task}`)
      },

      getIconImageName: ({ type }) => selectIcon({ GPServer: 'toolbox.png', GPTask: 'tool.png' }[type]),
    })
    return rule
  },

  getGeocodeServiceBrowserRule(): ServiceBrowserRule {
    return new ServiceBrowserRule({ leafTypes: ['GeocodeServer'], serviceTypes: ['GeocodeServer'] })
  },

  getImageServiceBrowserRule(isSupportQuery?: boolean): ServiceBrowserRule {
    const rule = new ServiceBrowserRule({
      leafTypes: ['ImageServer'],
      serviceTypes: ['ImageServer'],

      async getItem(url) {
        const item = await rule.defaultGetItem(url)
        const isAccepted = !isSupportQuery || isImageServiceSupportQuery(item?.definition.capabilities)
        return isAccepted ? item : null
      },

      getIconImageName: ({ type }) => selectIcon({ ImageServer: 'image_layer.png' }[type]),
    })
    return rule
  },

  /** For everything that supports queries: layers, tables, and image services. */
  getQueryableServiceBrowserRule(): ServiceBrowserRule {
    return serviceBrowserRuleUtils.combineRules([
      serviceBrowserRuleUtils.getFeaturelayerServiceBrowserRule(kinds, true),
      serviceBrowserRuleUtils.getImageServiceBrowserRule(true),
    ])
  },

  /** Combines rules. Each URL is passed to the first one that knows its type of service. */
  combineRules(rules: ServiceBrowserRule[]): ServiceBrowserRule {
    const ruleFor = (url: string) => rules.find((rule) => rule.isUrlContainsServiceType(url))
    const combined = new ServiceBrowserRule({
      leafTypes: [...new Set(rules.flatMap((rule) => rule.leafTypes))],
      serviceTypes: [...new Set(rules.flatMap((rule) => rule.serviceTypes))],
      getItem: (url) => ruleFor(url)?.getItem(url) ?? combined.defaultGetItem(url),
      getSubItemUrls: (url) => ruleFor(url)?.getSubItemUrls(url) ?? combined.defaultGetSubItemUrls(url),
      getIconImageName: (item: ServiceBrowserItem, isOpen) =>
        (item.url && ruleFor(item.url)?.getIconImageName(item, isOpen)) || '',
    })
    return combined
  },
}

export default serviceBrowserRuleUtils

interface LayerTree extends RestInfo {
  layers?: { id: number; parentLayerId?: number | null }[]
  subLayers?: { id: number }[] | null
}

/** The service that a layer's URL belongs to. */
function getServiceUrl(url: string): string {
  const lower = url.toLowerCase()
  for (const type of ['/mapserver', '/featureserver']) {
    const index = lower.lastIndexOf(`${type}/`)
    if (index >= 0) return url.slice(0, index + type.length)
  }
  return url
}

function selectIcon(icon: Icon | undefined, isOpen?: boolean): string {
  return (typeof icon === 'object' ? icon[isOpen ? 1 : 0] : icon) ?? ''
}
