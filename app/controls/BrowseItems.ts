import BrowseItems from 'corvane/controls/BrowseItems'
import type { Section } from '../controls'

export default (async (show) => {
  const portalUrl = `${location.origin}/portal`
  const self = await (await fetch(`${portalUrl}/sharing/rest/portals/self?f=json`)).json()
  const plugin = 'corvane/controls/analysis/PluginAnalysisLayers'
  const categories = ['all', 'boundaries', 'hex'].map((label) => ({
    label,
    value: label === 'all' ? '' : label,
  }))
  const browser = new BrowseItems({ portalUrl, self, plugin, categories })
  show('layers for analyses', browser, { width: 600 })
  browser.startup()
}) satisfies Section
