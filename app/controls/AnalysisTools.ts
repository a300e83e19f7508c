import type AnalysisTool from 'corvane/controls/analysis/AnalysisTool'
import type { AnalysisToolOptions } from 'corvane/controls/analysis/AnalysisTool'
import shapeOf from 'corvane/controls/analysis/shapeOf'
import tools from 'corvane/controls/analysis/tools'
import FeatureLayer from 'corvane/layers/FeatureLayer'
import OrluneTiledMapServiceLayer from 'corvane/layers/OrluneTiledMapServiceLayer'
import whenLoaded from 'corvane/layers/whenLoaded'
import CorvaneMap from 'corvane/map'
import make from 'toolkit/make'
import type { Section } from '../controls'

const server = `${location.origin}/server/rest/services`

/** The options through which tools get their layers, by the type of layer that fits. */
const layerOptions = {
  point: ['demandLocationLayers', 'originsLayers', 'pointLayers', 'predictAtPointLayers', 'stopsLayers'],
  area: ['aggregationPolygonLayers', 'boundingPolygonLayers', 'polygonLayers', 'sumWithinLayers'],
  any: [
    ...['analysisLayers', 'featureLayers', 'inputLayers', 'mergeLayers', 'nearLayers', 'overlayLayer'],
    ...['searchLayers', 'summaryLayers', 'sumNearbyLayers'],
  ],
}

/** Sign in as a publisher to run the tools. Their messages appear below them. */
export default (async (show, open) => {
  const mapNode = show('the map for the tools', make('div'), { width: 700, height: 400 })
  mapNode.style.blockSize = '100%'
  const map = new CorvaneMap(mapNode, { center: [-96.7026, 40.8136], zoom: 14 })
  map.addLayer(new OrluneTiledMapServiceLayer(`${server}/Ground/MapServer`))
  const paths = ['Neighbourhood/FeatureServer/0', 'Neighbourhood/FeatureServer/1']
  for (const id of [3, 4, 7]) paths.push(`Planning/LandAndBuildings/MapServer/${id}`)
  const layers = await Promise.all(
    paths.map((layerPath) => whenLoaded(new FeatureLayer(`${server}/${layerPath}`))),
  )
  for (const layer of layers) layer.capabilities += ',Extract'
  map.addLayers(layers)
  const layersByOption = Object.entries(layerOptions).flatMap(([shape, options]) => {
    const matching = layers.filter((layer) => shape === 'any' || shapeOf(layer) === shape)
    return options.map((option) => [option, matching])
  })
  // Load the tools on request, because they check at once who is signed in.
  open('the tools', async () => {
    for (const [id, load] of Object.entries(tools)) {
      const { default: Tool } = (await load()) as {
        default: new (options: AnalysisToolOptions) => AnalysisTool
      }
      const tool = show(
        id.split('/').at(-1)!,
        new Tool({
          map,
          showChooseExtent: true,
          showCredits: true,
          showHelp: true,
          ...Object.fromEntries(layersByOption),
        }),
        { width: 328 },
      )
      const log = make('output')
      tool.domNode.append(log)
      const addLine = (text: string) => log.append(make('p', '', { textContent: text }))
      tool.on('job-status', ({ jobStatus, message = '' }) => addLine(`${jobStatus} ${message}`))
      tool.on('job-result', ({ paramName }) => addLine(paramName))
    }
  })
}) satisfies Section
