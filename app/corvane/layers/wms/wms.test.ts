import { expect, it } from 'vitest'
import Extent from '../../geometry/Extent'
import WMSLayer from '../WMSLayer'
import { parseCapabilities } from './capabilities'

const capabilities = `<WMS_Capabilities version="1.3.0" xmlns="http://www.opengis.net/wms" xmlns:xlink="http://www.w3.org/1999/xlink">
  <Service><Title>Weather</Title><AccessConstraints>NONE</AccessConstraints></Service>
  <Capability><Request><GetMap><Format>image/png</Format><DCPType><HTTP><Get>
    <OnlineResource xlink:href="https://example.org/wms?key=1&amp;"/></Get></HTTP></DCPType></GetMap></Request>
    <Layer><Title>All</Title><CRS>EPSG:4326</CRS><CRS>EPSG:3857</CRS>
      <EX_GeographicBoundingBox><westBoundLongitude>-10</westBoundLongitude><eastBoundLongitude>20</eastBoundLongitude>
        <southBoundLatitude>30</southBoundLatitude><northBoundLatitude>60</northBoundLatitude></EX_GeographicBoundingBox>
      <Layer><Name>group</Name><Title>Group</Title>
        <Layer queryable="1"><Name>rain</Name><Title>Rain</Title><Style><LegendURL>
          <OnlineResource xlink:href="https://example.org/rain.png"/></LegendURL></Style></Layer></Layer>
      <Layer><Name>wind</Name><CRS>EPSG:25832</CRS></Layer>
    </Layer></Capability></WMS_Capabilities>`

it('reads the layers of a service with what they inherit', () => {
  const found = parseCapabilities(capabilities)
  expect(found).toMatchObject({
    title: 'Weather',
    copyright: '',
    getMapURL: 'https://example.org/wms?key=1&',
  })
  expect(found.layerInfos).toMatchObject([
    { name: 'rain', legendURL: 'https://example.org/rain.png', spatialReferences: [4326, 3857] },
    { name: 'wind', title: 'wind', spatialReferences: [4326, 3857, 25832], extent: { xmin: -10, ymax: 60 } },
  ])
  expect(() => parseCapabilities('<html/>')).toThrow('no WMS capabilities')
})

const box = [-10, 30, 20, 60] as const
it.each([
  ['1.3.0', 4326, 'EPSG:4326', '30,-10,60,20'],
  ['1.3.0', 102100, 'EPSG:3857', '-10,30,20,60'],
  ['1.1.1', 4326, 'EPSG:4326', '-10,30,20,60'],
])('asks version %s for a picture in %i with its axes in order', (version, wkid, name, bbox) => {
  const layer = new WMSLayer('https://example.org/wms', {
    resourceInfo: parseCapabilities(capabilities),
    version,
  })
  expect(layer.loaded).toBe(true)
  let address = ''
  layer.getImageUrl(new Extent(...box, wkid), 300, 300, (url) => (address = url!))
  const { searchParams } = new URL(address)
  expect(searchParams.get('key')).toBe('1')
  expect(searchParams.get('BBOX')).toBe(bbox)
  expect(searchParams.get('CRS') ?? searchParams.get('SRS')).toBe(name)
  // The service draws the first name at the bottom, and lists the top layer first.
  expect(searchParams.get('LAYERS')).toBe('wind,rain')
  layer.setVisibleLayers([])
  layer.getImageUrl(new Extent(...box, wkid), 300, 300, (url) => (address = String(url)))
  expect(address).toBe('null')
})
