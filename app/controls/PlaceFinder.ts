import OrluneTiledMapServiceLayer from 'corvane/layers/OrluneTiledMapServiceLayer'
import CorvaneMap from 'corvane/map'
import PlaceFinder from 'kesto/places/PlaceFinder'
import make from 'toolkit/make'
import type { Section } from '../controls'

export default ((show) => {
  const mapNode = show('click the map', make('div'), { width: 500, height: 300 })
  mapNode.style.cssText = 'position: relative; block-size: 100%'
  const map = new CorvaneMap(mapNode, { center: [-96.7026, 40.8136], zoom: 14 })
  map.addLayer(new OrluneTiledMapServiceLayer(`${location.origin}/server/rest/services/Light/MapServer`))
  const output = make('p')
  const finder = new PlaceFinder({
    map,
    portalUrl: `${location.origin}/portal`,
    tooltip: 'Click to find out',
    header: 'Search an address or locate on map',
    addressTitle: 'Here',
  })
  finder.on('place', ({ geometry }) => {
    output.textContent = JSON.stringify(geometry)
  })
  finder.on('clear', () => output.replaceChildren())
  show('or search', finder, { width: 330 })
  show('the location', output, { width: 330 })
  finder.activate()
}) satisfies Section
