import Search, { type SearchSource } from 'corvane/controls/Search'
import FeatureLayer from 'corvane/layers/FeatureLayer'
import OrluneTiledMapServiceLayer from 'corvane/layers/OrluneTiledMapServiceLayer'
import CorvaneMap from 'corvane/map'
import type { Section } from '../controls'

const server = `${location.origin}/server/rest/services`
const makeLayer = (path: string) =>
  new FeatureLayer(`${server}/${path}`, { mode: FeatureLayer.MODE_SELECTION })

export default ((show) => {
  const mapNode = show('locations, and records of two layers', document.createElement('div'), {
    width: 900,
    height: 500,
  })
  mapNode.style.cssText = 'position: relative; block-size: 100%'
  const map = new CorvaneMap(mapNode, { center: [10, 50], zoom: 4, slider: false })
  map.addLayer(new OrluneTiledMapServiceLayer(`${server}/Light/MapServer`))
  const countries: SearchSource = {
    name: 'Countries',
    featureLayer: makeLayer('World/MapServer/2'),
    searchFields: ['NAME', 'CODE', 'CAPITAL'],
    outFields: ['*'],
  }
  const parcels: SearchSource = {
    name: 'Parcels',
    placeholder: 'Address, owner, zone or number',
    featureLayer: makeLayer('Planning/LandAndBuildings/MapServer/6'),
    searchFields: ['PARCEL_NO', 'ADDRESS', 'OWNER', 'ZONE'],
    suggestionTemplate: '${ADDRESS} (${PARCEL_NO})',
    outFields: ['*'],
  }

  const search = new Search({ map, activeSourceIndex: 'all' })
  search.sources = [search.defaultSource, countries, parcels]
  search.domNode.style.cssText =
    'position: absolute; inset-block-start: 12px; inset-inline-start: 12px; z-index: 110; inline-size: min(360px, 100% - 24px)'
  mapNode.append(search.domNode)
  search.startup()

  show('one source', new Search({ map, sources: [countries] }), { width: 300 })
  show('collapsed to a button', new Search({ map, sources: [countries], enableButtonMode: true }), {
    width: 300,
  })
}) satisfies Section
