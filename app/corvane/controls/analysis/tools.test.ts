import { expect, test, vi } from 'vitest'
import Point from '../../geometry/Point'
import FeatureLayer from '../../layers/FeatureLayer'
import DrawButton from './DrawButton'
import type FindExistingLocations from './FindExistingLocations'
import openTool, { fillIn, type LayerName, layers, map, run, tool } from './openTool.fixture'
import tools from './tools'

interface Case {
  layerNames: Record<string, LayerName[]>
  inputs?: [label: string, text: string][]
  /** Whether to draw on the map. */
  draw?: boolean
  results: string[]
}

const cases: Record<string, Case> = {
  AggregatePoints: {
    layerNames: { pointLayers: ['trees'], polygonLayers: ['zoning'] },
    results: ['aggregatedLayer'],
  },
  CalculateDensity: { layerNames: { inputLayers: ['trees', 'streets'] }, results: ['resultLayer'] },
  ChooseBestFacilities: {
    layerNames: { demandLocationLayers: ['stops'], featureLayers: ['stops', 'schools', 'zoning', 'doctors'] },
    inputs: [['Possible new facilities', 'Schools']],
    results: ['assignedFacilitiesLayer', 'allocatedDemandLocationsLayer', 'allocationLinesLayer'],
  },
  ConnectOriginsToDestinations: {
    layerNames: { originsLayers: ['schools'], featureLayers: ['schools', 'doctors'] },
    inputs: [
      ['Match origins to destinations by', 'Name'],
      ['Destinations', 'Schools'],
      ['Matching destination field', 'Name'],
    ],
    results: ['routesLayer'],
  },
  CreateBuffers: {
    layerNames: { inputLayers: ['schools'] },
    inputs: [['Distance (one or more)', '0.5 1']],
    results: ['bufferLayer'],
  },
  CreateDriveTimeAreas: { layerNames: { inputLayers: ['schools'] }, results: ['driveTimeAreasLayer'] },
  DeriveNewLocations: {
    layerNames: { analysisLayers: ['zoning'], inputLayers: ['zoning', 'schools'] },
    inputs: [['Distance', '0.3']],
    results: ['resultLayer'],
  },
  DissolveBoundaries: { layerNames: { inputLayers: ['zoning'] }, results: ['dissolvedLayer'] },
  ExtractData: { layerNames: { featureLayers: ['trees', 'zoning'] }, results: ['contentID'] },
  FindExistingLocations: {
    layerNames: { analysisLayers: ['trees'], inputLayers: ['trees', 'schools'] },
    inputs: [
      ['Condition', 'Height (m)'],
      ['Value', '10'],
    ],
    results: ['resultLayer'],
  },
  FindHotSpots: { layerNames: { analysisLayers: ['trees'] }, results: ['hotSpotsResultLayer'] },
  FindNearest: {
    layerNames: { analysisLayers: ['schools'], nearLayers: ['schools', 'doctors'] },
    results: ['nearestLayer', 'connectingLinesLayer'],
  },
  FindSimilarLocations: {
    layerNames: { inputLayers: ['trees'], searchLayers: ['trees'] },
    inputs: [['Height (m)', 'yes']],
    draw: true,
    results: ['similarResultLayer'],
  },
  InterpolatePoints: {
    layerNames: { inputLayers: ['trees'] },
    inputs: [['Value to interpolate', 'Height (m)']],
    results: ['resultLayer'],
  },
  MergeLayers: {
    layerNames: {
      inputLayers: ['schools', 'zoning', 'doctors'],
      mergeLayers: ['zoning', 'schools', 'doctors'],
    },
    results: ['mergedLayer'],
  },
  OverlayLayers: {
    layerNames: { inputLayers: ['trees'], overlayLayer: ['trees', 'zoning'] },
    results: ['outputLayer'],
  },
  PlanRoutes: {
    layerNames: { stopsLayers: ['schools'], featureLayers: ['schools'] },
    draw: true,
    results: ['routesLayer', 'assignedStopsLayer'],
  },
  SummarizeNearby: {
    layerNames: { sumNearbyLayers: ['schools'], summaryLayers: ['schools', 'streets'] },
    results: ['resultLayer'],
  },
  SummarizeWithin: {
    layerNames: { sumWithinLayers: ['zoning'], summaryLayers: ['zoning', 'trees'] },
    results: ['resultLayer'],
  },
}

test.for(Object.entries(cases))(
  '%s runs with the values in its form, and returns all of its results',
  async ([name, { layerNames, inputs = [], draw, results }]) => {
    for (const layer of [layers.trees, layers.zoning]) layer.capabilities = 'Query,Extract'
    await openTool(name, layerNames)
    await vi.waitUntil(() => !tool.domNode.querySelector('[aria-busy=true]'))
    for (const [label, text] of inputs) fillIn(label, text)
    if (draw) {
      const button = Object.values(tool).find((part) => part instanceof DrawButton)!
      button.emit('draw', {
        geometry: name === 'PlanRoutes' ? new Point(map.extent.getCenter()) : map.extent,
      })
      await vi.waitUntil(() => map.graphics.graphics.length)
    }
    const { types, results: found } = await run()
    const problems = [...tool.domNode.querySelectorAll('.problem')].map(({ textContent }) => textContent)
    expect(problems.filter(Boolean)).toEqual([])
    expect(types.filter((type) => type !== 'job-status')).toEqual([
      'start',
      'job-submit',
      'job-success',
      ...results.map(() => 'job-result'),
    ])
    expect(found.map(({ paramName }) => paramName)).toEqual(results)
    for (const { value } of found) {
      const { featureSet, url } = value as { featureSet?: { features: object[] }; url?: string }
      expect(url ?? featureSet!.features.length).toBeTruthy()
    }
  },
)

test.for(Object.entries(cases))(
  '%s has a help topic for each of its fields',
  async ([name, { layerNames }]) => {
    await openTool(name, layerNames, { showHelp: true, returnFeatureCollection: false })
    const page = await (await fetch(`/corvane/controls/analysis/help/${name}.html`)).text()
    const links = [...tool.domNode.querySelectorAll('[corvaneHelpTopic]')]
    const topics = links.map((link) => link.getAttribute('corvaneHelpTopic'))
    expect(topics.length).toBeGreaterThan(2)
    expect(topics.filter((topic) => !page.includes(`id="${topic}-OnlineOnly"`))).toEqual([])
  },
)

test('after a task has run again, conditions refer to its latest result', async () => {
  const { conditions } = (await openTool('FindExistingLocations', {
    analysisLayers: ['trees'],
    inputLayers: ['trees', 'schools'],
  })) as FindExistingLocations
  const features = [{ geometry: map.extent.getCenter().toJson(), attributes: {} }]
  const layerDefinition = { name: 'Latest', geometryType: 'corvaneGeometryPoint' as const }
  map.addLayer(layers.schools)
  map.removeLayer(layers.schools)
  map.addLayer(new FeatureLayer({ layerDefinition, featureSet: { features } }, { id: layers.schools.id }))
  expect(conditions.getParameters('').inputLayers).toEqual([expect.stringContaining('Latest')])
})

test('there is a test for each tool', () => {
  expect(Object.keys(tools).map((id) => id.split('/').at(-1))).toEqual(Object.keys(cases))
})
