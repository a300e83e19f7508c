import { expect, test, vi } from 'vitest'
import Point from '../../geometry/Point'
import DrawButton from './DrawButton'
import openTool, { answer, layers, map, type Name, run, tool } from './openTool.fixture'
import tools from './tools'

interface Case {
  lists: Record<string, Name[]>
  answers?: [label: string, text: string][]
  /** Whether to draw on the map. */
  draw?: boolean
  results: string[]
}

const cases: Record<string, Case> = {
  AggregatePoints: {
    lists: { pointLayers: ['trees'], polygonLayers: ['zoning'] },
    results: ['aggregatedLayer'],
  },
  CalculateDensity: { lists: { inputLayers: ['trees', 'streets'] }, results: ['resultLayer'] },
  ChooseBestFacilities: {
    lists: { demandLocationLayers: ['stops'], featureLayers: ['stops', 'schools', 'zoning', 'doctors'] },
    answers: [['Possible new facilities', 'Schools']],
    results: ['assignedFacilitiesLayer', 'allocatedDemandLocationsLayer', 'allocationLinesLayer'],
  },
  ConnectOriginsToDestinations: {
    lists: { originsLayers: ['schools'], featureLayers: ['schools', 'doctors'] },
    answers: [
      ['Match origins to destinations by', 'Name'],
      ['Destinations', 'Schools'],
      ['Matching destination field', 'Name'],
    ],
    results: ['routesLayer'],
  },
  CreateBuffers: {
    lists: { inputLayers: ['schools'] },
    answers: [['Distance (one or more)', '0.5 1']],
    results: ['bufferLayer'],
  },
  CreateDriveTimeAreas: { lists: { inputLayers: ['schools'] }, results: ['driveTimeAreasLayer'] },
  DeriveNewLocations: {
    lists: { analysisLayers: ['zoning'], inputLayers: ['zoning', 'schools'] },
    answers: [['Distance', '0.3']],
    results: ['resultLayer'],
  },
  DissolveBoundaries: { lists: { inputLayers: ['zoning'] }, results: ['dissolvedLayer'] },
  ExtractData: { lists: { featureLayers: ['trees', 'zoning'] }, results: ['contentID'] },
  FindExistingLocations: {
    lists: { analysisLayers: ['trees'], inputLayers: ['trees', 'schools'] },
    answers: [
      ['Condition', 'Height (m)'],
      ['Value', '10'],
    ],
    results: ['resultLayer'],
  },
  FindHotSpots: { lists: { analysisLayers: ['trees'] }, results: ['hotSpotsResultLayer'] },
  FindNearest: {
    lists: { analysisLayers: ['schools'], nearLayers: ['schools', 'doctors'] },
    results: ['nearestLayer', 'connectingLinesLayer'],
  },
  FindSimilarLocations: {
    lists: { inputLayers: ['trees'], searchLayers: ['trees'] },
    answers: [['Height (m)', 'yes']],
    draw: true,
    results: ['similarResultLayer'],
  },
  InterpolatePoints: {
    lists: { inputLayers: ['trees'] },
    answers: [['Value to interpolate', 'Height (m)']],
    results: ['resultLayer'],
  },
  MergeLayers: {
    lists: { inputLayers: ['schools', 'zoning', 'doctors'], mergeLayers: ['zoning', 'schools', 'doctors'] },
    results: ['mergedLayer'],
  },
  OverlayLayers: {
    lists: { inputLayers: ['trees'], overlayLayer: ['trees', 'zoning'] },
    results: ['outputLayer'],
  },
  PlanRoutes: {
    lists: { stopsLayers: ['schools'], featureLayers: ['schools'] },
    draw: true,
    results: ['routesLayer', 'assignedStopsLayer'],
  },
  SummarizeNearby: {
    lists: { sumNearbyLayers: ['schools'], summaryLayers: ['schools', 'streets'] },
    results: ['resultLayer'],
  },
  SummarizeWithin: {
    lists: { sumWithinLayers: ['zoning'], summaryLayers: ['zoning', 'trees'] },
    results: ['resultLayer'],
  },
}

test.for(Object.entries(cases))(
  '%s runs with the values in its form, and returns all of its results',
  async ([name, { lists, answers = [], draw, results }]) => {
    for (const layer of [layers.trees, layers.zoning]) layer.capabilities = 'Query,Extract'
    await openTool(name, lists)
    await vi.waitUntil(() => !tool.domNode.querySelector('[aria-busy=true]'))
    for (const [label, text] of answers) answer(label, text)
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

test.for(Object.entries(cases))('%s has a help topic for each of its fields', async ([name, { lists }]) => {
  await openTool(name, lists, { showHelp: true, returnFeatureCollection: false })
  const page = await (await fetch(`/corvane/controls/analysis/help/${name}.html`)).text()
  const links = [...tool.domNode.querySelectorAll('[corvaneHelpTopic]')]
  const topics = links.map((link) => link.getAttribute('corvaneHelpTopic'))
  expect(topics.length).toBeGreaterThan(2)
  expect(topics.filter((topic) => !page.includes(`id="${topic}-OnlineOnly"`))).toEqual([])
})

test('there is a test for each tool', () => {
  expect(Object.keys(tools).map((id) => id.split('/').at(-1))).toEqual(Object.keys(cases))
})
