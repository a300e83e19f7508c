import Point from 'corvane/geometry/Point'
import Polygon from 'corvane/geometry/Polygon'
import Graphic from 'corvane/graphic'
import GraphicsLayer from 'corvane/layers/GraphicsLayer'
import OrluneTiledMapServiceLayer from 'corvane/layers/OrluneTiledMapServiceLayer'
import CorvaneMap from 'corvane/map'
import SimpleRenderer from 'corvane/renderers/SimpleRenderer'
import SpatialReference from 'corvane/SpatialReference'
import SimpleFillSymbol from 'corvane/symbols/SimpleFillSymbol'
import SimpleLineSymbol from 'corvane/symbols/SimpleLineSymbol'
import SimpleMarkerSymbol from 'corvane/symbols/SimpleMarkerSymbol'
import QueryTask from 'corvane/tasks/QueryTask'
import Query from 'corvane/tasks/query'
import { basemapUrl, citiesUrl, initialView, queryParameters, readPoints, readPolygons } from './records'

const map = new CorvaneMap('map', initialView)
map.addLayer(new OrluneTiledMapServiceLayer(basemapUrl))

const outline = new SimpleLineSymbol('solid', '#333', 1)
const symbols = {
  points: new SimpleMarkerSymbol('circle', 8, outline, '#e33'),
  polygons: new SimpleFillSymbol('solid', outline, [51, 170, 102, 0.2]),
}

window.bench = {
  async draw(kind) {
    const spatialReference = new SpatialReference(102100)
    const shapes =
      kind === 'points'
        ? (await readPoints()).map(([x, y]) => new Point(x, y, spatialReference))
        : (await readPolygons()).map((rings) => new Polygon({ rings, spatialReference }))
    const layer = new GraphicsLayer()
    layer.setRenderer(new SimpleRenderer(symbols[kind]))
    for (const shape of shapes) layer.add(new Graphic(shape))
    map.addLayer(layer)
    await new Promise((resolve) => map.engineMap.once('rendercomplete', resolve))
  },

  async query() {
    const query = new Query({
      where: queryParameters.where,
      outFields: ['*'],
      returnGeometry: true,
      outSpatialReference: map.spatialReference,
      num: 2000,
    })
    return (await new QueryTask(citiesUrl).execute(query)).features.length
  },
}
