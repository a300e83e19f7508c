import { afterEach, expect, test, vi } from 'vitest'
import FeatureLayer from '../../layers/FeatureLayer'
import whenLoaded from '../../layers/whenLoaded'
import request from '../../request'
import openTool, { fillIn, findInput, layers, map, run, services, tool } from './openTool.fixture'

afterEach(() => vi.restoreAllMocks())

const schools = { inputLayers: ['schools' as const] }
const getAlert = () => tool.domNode.querySelector('form > [role=alert]')!.textContent

test('saves a result in the portal under a valid name, and then proposes the next one', async () => {
  await openTool('CreateBuffers', schools, { returnFeatureCollection: false })
  const name = findInput('Result name')
  await expect.poll(() => name.value).toMatch(/^Buffers around Schools/)
  const fetchSpy = vi.spyOn(window, 'fetch')
  fillIn('Distance (one or more)', '0.1')
  expect(fetchSpy).not.toHaveBeenCalled()
  const title = `Near schools: ${Date.now()}`
  fillIn('Result name', title)
  await run()
  expect(tool.domNode.textContent).toContain('Names can’t contain these')
  fillIn('Result name', title.replace(':', ''))
  const { events, results } = await run()
  const { OutputName } = Object.fromEntries(events)['job-submit'] as { OutputName: string }
  const { itemId } = results[0]!.value as { itemId: string }
  expect(JSON.parse(OutputName).itemProperties.itemId).toBe(itemId)
  const url = `${services}/portal/sharing/rest/content/items/${itemId}`
  const item = await request<{ title: string }>({ url, content: { f: 'json' } })
  expect(item.title).toBe(title.replace(':', ''))
  await expect.poll(() => name.value).toBe(`${item.title} 2`)
})

test('if the service rejects a job, the form says why and keeps all values', async () => {
  await openTool('CreateBuffers', schools)
  fillIn('Distance (one or more)', '0.25')
  const { helperServices } = tool.portalSelf!
  const analysis = helperServices!['analysis']!
  const { url } = analysis
  for (const failure of ['error:400', 'status:503', 'html', 'cut']) {
    analysis.url = url!.replace('/server/', `/switch/${failure}/server/`)
    const { events } = await run()
    expect(events.at(-1)).toEqual(['job-fail', { type: 'warning', message: getAlert() }])
    expect(getAlert()).toBeTruthy()
    expect(findInput('Distance (one or more)').value).toBe('0.25')
  }
  analysis.url = url
  expect((await run()).results).toHaveLength(1)
  expect(getAlert()).toBe('')
})

test("if a job's status can no longer be read, the job fails, and is canceled at the service", async () => {
  await openTool('CreateBuffers', schools)
  const { fetch } = window
  const urls: string[] = []
  vi.spyOn(window, 'fetch').mockImplementation(async (resource, init) => {
    const url = resource instanceof Request ? resource.url : String(resource)
    if (/\/jobs\/\w+(\?|$)/.test(url)) return Response.json({ error: { code: 403, message: 'Not yours.' } })
    urls.push(url)
    return fetch(resource, init)
  })
  const { types } = await run()
  expect(types.at(-1)).toBe('job-fail')
  await expect.poll(() => urls.some((url) => url.includes('/cancel'))).toBe(true)
})

test("a result that can't be read doesn't make the analysis a failure", async () => {
  await openTool('CreateBuffers', schools)
  const { fetch } = window
  vi.spyOn(window, 'fetch').mockImplementation(async (resource, init) => {
    const url = resource instanceof Request ? resource.url : String(resource)
    return /\/results\//.test(url)
      ? Response.json({ error: { code: 403, message: 'Not yours.' } })
      : fetch(resource, init)
  })
  const { types, events } = await run()
  expect(types).not.toContain('job-fail')
  expect(types).toContain('job-success')
  const message = 'The analysis is finished, but its result can’t be read: Not yours.'
  expect(events.at(-1)).toEqual(['job-status', expect.objectContaining({ message })])
})

test('canceling ends the job at the service, even before the service has responded', async () => {
  await openTool('InterpolatePoints', { inputLayers: ['trees'] })
  fillIn('Value to interpolate', 'Height (m)')
  tool.on('job-submit', () => void tool.cancel())
  const { types, events } = await run()
  expect(types.at(-1)).toBe('job-cancel')
  expect(events.at(-2)).toEqual(['job-status', expect.objectContaining({ jobStatus: 'corvaneJobCancelled' })])
})

test('sends the visible records of a layer that exists only on the page, unless there are too many', async () => {
  const features = Array.from({ length: 20 }, (_, index) => ({
    geometry: { x: -96.7 + index / 1000, y: 40.8, spatialReference: { wkid: 4326 } },
    attributes: { ID: index, NAME: `Sight ${index}` },
  }))
  const fields = [
    { name: 'ID', type: 'corvaneFieldTypeOID' },
    { name: 'NAME', type: 'corvaneFieldTypeString' },
  ]
  const layerDefinition = {
    name: 'Sights',
    geometryType: 'corvaneGeometryPoint',
    objectIdField: 'ID',
    fields,
  }
  const featureSet = { geometryType: 'corvaneGeometryPoint', features }
  const layer = new FeatureLayer({ layerDefinition, featureSet } as never, { definitionExpression: 'ID < 5' })
  await whenLoaded(layer)
  await openTool('CreateBuffers', {}, { inputLayers: [layer, layers.schools] })
  const { results } = await run()
  expect((results[0]!.value as { featureSet: { features: object[] } }).featureSet.features).toHaveLength(5)

  layer.graphics[0]!.attributes['NAME'] = 'x'.repeat(20_000_000)
  const { events } = await run()
  expect(events.map(([type]) => type)).toEqual(['start', 'job-fail'])
  expect(getAlert()).toMatch(/“Sights” exists only on this page, and its 5 features are too many/)
})

test('can limit the analysis to what the map shows', async () => {
  await openTool('CreateBuffers', schools)
  const count = async () => {
    const [result] = (await run()).results
    return (result!.value as { featureSet: { features: object[] } }).featureSet.features.length
  }
  const totalCount = await count()
  await map.setScale(25_000)
  fillIn('Limit to current map extent', 'yes')
  const { features } = await layers.schools.queryFeatures({ geometry: map.extent })
  expect(await count()).toBe(features.length)
  expect(features.length).toBeLessThan(totalCount)
})

test("doesn't offer what is turned off in the options", async () => {
  const layerNames = { analysisLayers: ['schools' as const], nearLayers: ['doctors' as const] }
  await openTool('FindNearest', layerNames, {
    returnFeatureCollection: false,
    showSelectFolder: false,
    enableTravelModes: false,
    disableRunAnalysis: true,
  })
  expect(findInput('Measure distance by').checkVisibility()).toBe(false)
  expect(tool.domNode.textContent).not.toContain('Folder')
  expect(getAlert()).toBe('You can view this tool here, but you can’t run it.')
  expect(tool.domNode.querySelector<HTMLButtonElement>('.corvaneAnalysisSubmitButton')!.disabled).toBe(true)
  tool.set('disableRunAnalysis', false)
  const { events } = await run()
  expect(Object.fromEntries(events)['job-submit']).not.toHaveProperty('measurementType')
  expect(events.at(-1)![0]).toBe('job-result')
})

test('conditions that still make sense are kept when the user selects another layer to search', async () => {
  await openTool('FindExistingLocations', {
    analysisLayers: ['trees', 'doctors'],
    inputLayers: ['schools', 'stops'],
  })
  fillIn('Layer', 'Bus stops')
  fillIn('Distance', '0.2')
  fillIn('Layer to search', 'Doctors')
  const { events, results } = await run()
  const { expressions } = Object.fromEntries(events)['job-submit'] as { expressions: string[] }
  expect(expressions.map((text) => JSON.parse(text))).toMatchObject([{ selectingLayer: 0, distance: 0.2 }])
  expect(results).toHaveLength(1)
})

test('a ready-to-use layer from the portal can be used if the map has no suitable one', async () => {
  await openTool('CreateDriveTimeAreas', {}, { showReadyToUseLayers: true })
  const select = findInput('Starting locations') as HTMLSelectElement
  await expect.poll(() => select.textContent).toContain('Select a ready-to-use layer')
  fillIn('Starting locations', 'Select a ready-to-use layer')
  const { layersSelect } = tool._browsedlg!
  const selection = {
    id: 'schools',
    title: 'All_schools',
    url: `${services}/server/rest/services/Neighbourhood/FeatureServer`,
  }
  await tool._handleBrowseItemsSelect({ selection, layersSelect } as never)
  expect(select.selectedOptions[0]!.textContent).toBe('All schools')
  const { results } = await run()
  const { features } = (results[0]!.value as { featureSet: { features: object[] } }).featureSet
  expect(features).toHaveLength(await layers.schools.queryCount({}))
})

interface County {
  NAME: string
  TOWN_POPULATION: number
}

test('two tools in a row find the counties with the most people within 50 km of a big city', async () => {
  const paths = [
    'server/rest/services/World/MapServer/0',
    'demo/server/rest/services/UnitedStatesCounties/FeatureServer/0',
  ]
  const [cities, counties] = await Promise.all(
    paths.map((layerPath) => whenLoaded(new FeatureLayer(`${services}/${layerPath}`))),
  )
  await openTool('FindExistingLocations', {}, { analysisLayers: [cities], inputLayers: [cities] })
  fillIn('Condition', 'Population')
  fillIn('Value', '1,000,000')
  const [first] = (await run()).results
  const bigCities = await whenLoaded(new FeatureLayer(first!.value as never))
  tool.destroy()
  const inputLayers = [bigCities, counties]
  await openTool('FindExistingLocations', {}, { analysisLayers: [counties], inputLayers })
  fillIn('Distance', '50')
  const { results } = await run()
  const { featureSet } = results[0]!.value as { featureSet: { features: { attributes: County }[] } }
  const found = featureSet.features.map(({ attributes }) => attributes)
  const largest = found.sort((a, b) => b.TOWN_POPULATION - a.TOWN_POPULATION).slice(0, 3)
  expect(largest.map(({ NAME }) => NAME)).toEqual(['Los Angeles', 'New York', 'Cook'])
})
