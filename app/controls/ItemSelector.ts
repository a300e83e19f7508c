import ItemSelector from 'kesto/controls/ItemSelector'
import type { Section } from '../controls'

export default ((show) => {
  const portalUrl = `${location.origin}/portal`
  const itemTypes = ['Feature Service', 'Map Service']
  const room = { width: 770, height: 480 }
  show('services', new ItemSelector({ portalUrl, itemTypes, showOnlineItems: false }), room)
  show('any item, of the online portal too', new ItemSelector({ portalUrl }), room)
}) satisfies Section
