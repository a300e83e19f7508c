import Feature from 'ol/Feature'
import Point from 'ol/geom/Point'
import Polygon from 'ol/geom/Polygon'
import TileLayer from 'ol/layer/Tile'
import VectorLayer from 'ol/layer/Vector'
import OpenLayersMap from 'ol/Map'
import { fromLonLat } from 'ol/proj'
import VectorSource from 'ol/source/Vector'
import XYZ from 'ol/source/XYZ'
import { Circle, Fill, Stroke, Style } from 'ol/style'
import View from 'ol/View'
import { basemapUrl, citiesUrl, initialView, queryParameters, readPoints, readPolygons } from './records'

// The simplest page that shows the same data as `ours.ts`, with only the drawing engine.
const base = new TileLayer({ source: new XYZ({ url: `${basemapUrl}/tile/{z}/{y}/{x}` }) })
const map = new OpenLayersMap({
  target: 'map',
  layers: [base],
  view: new View({ center: fromLonLat(initialView.center), zoom: initialView.zoom }),
})

const stroke = new Stroke({ color: '#333', width: 1 })
const style = new Style({
  image: new Circle({ radius: 4, fill: new Fill({ color: '#e33' }), stroke }),
  fill: new Fill({ color: '#3a63' }),
  stroke,
})

window.bench = {
  async draw(kind) {
    const shapes =
      kind === 'points'
        ? (await readPoints()).map((point) => new Point(point))
        : (await readPolygons()).map((rings) => new Polygon(rings))
    const source = new VectorSource({ features: shapes.map((shape) => new Feature(shape)) })
    map.addLayer(new VectorLayer({ source, style }))
    await new Promise((resolve) => map.once('rendercomplete', resolve))
  },

  async query() {
    const parameters = new URLSearchParams({ f: 'json', ...queryParameters })
    const { features } = await (await fetch(`${citiesUrl}/query?${parameters}`)).json()
    const loaded = features.map(
      ({ geometry, attributes }: { geometry: { x: number; y: number }; attributes: object }) =>
        new Feature({ ...attributes, geometry: new Point([geometry.x, geometry.y]) }),
    )
    return loaded.length
  },
}
