import ItemSelector from 'kesto/controls/ItemSelector'
import type { Section } from '../controls'

export default ((show) => {
  const portalUrl = `${location.origin}/portal`
  const itemTypes = ['Feature Service', 'Map Service']
  const size = { width: 770, height: 480 }
  show('services', new ItemSelector({ portalUrl, itemTypes, showOnlineItems: false }), size)
  show('all items, including the online portal', new ItemSelector({ portalUrl }), size)
}) satisfies Section
