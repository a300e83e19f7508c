import FeaturelayerSourcePopup from 'kesto/controls/_FeaturelayerSourcePopup'
import type { SourcePopupItem } from 'kesto/controls/_LayerSourcePopup'
import QueryableLayerSourcePopup from 'kesto/controls/_QueryableLayerSourcePopup'
import FeaturelayerSource from 'kesto/controls/FeaturelayerSource'
import GpSource from 'kesto/controls/GpSource'
import Message from 'kesto/controls/Message'
import NetworkServiceChooser from 'kesto/controls/NetworkServiceChooser'
import type { Section } from '../controls'
import openMap from './maps/openMap'

export default (async (show, open) => {
  const portalUrl = `${location.origin}/portal`
  const createMapResponse = await openMap('planning')
  const controlArgs = { portalUrl, createMapResponse, style: { height: '100%' } }
  for (const Popup of [FeaturelayerSourcePopup, QueryableLayerSourcePopup])
    open(Popup === FeaturelayerSourcePopup ? 'a feature layer' : 'a layer that supports queries', () => {
      const popup = new Popup({ title: 'Select a layer', controlArgs })
      popup.on('cancel', () => popup.close())
      popup.on('ok', ({ name, url, definition }: SourcePopupItem) => {
        popup.close()
        new Message({ title: name, text: `${url}\n${definition.type}` })
      })
    })
  show('several layers', new FeaturelayerSource({ portalUrl, createMapResponse, multiple: true }), {
    width: 770,
    height: 560,
  })
  show('geoprocessing tasks', new GpSource({ portalUrl }), { width: 770 })
  show('a route layer', new NetworkServiceChooser({ portalUrl }), { width: 770 })
}) satisfies Section
