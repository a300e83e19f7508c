import type CalculateDensity from 'corvane/controls/analysis/CalculateDensity'
import IdentityManager from 'corvane/IdentityManager'
import openWebMap from 'kesto/openWebMap.fixture'
import signIn from 'kesto/signIn.fixture'
import Control, { controlOf } from 'toolkit/Control'
import registry from 'toolkit/registry'
import { afterEach, expect, inject, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import openWidget from '../openWidget.fixture'
import type AnalysisConfig from './AnalysisConfig'
import nls from './nls/strings.json'
import type Widget from './Widget'

afterEach(() => IdentityManager.destroyCredentials())

const open = (...names: string[]) => openOnMap('city-regions', ...names)
const openOnMap = async (map: string, ...names: string[]) => {
  const config: AnalysisConfig = {
    analysisTools: names.map((name) => ({ name, returnFeatureCollection: true, allowToExport: true })),
  }
  return openWidget<Widget>('Analysis', { map: await openWebMap(map), config })
}
const getButton = (name: string) => page.getByRole('button', { name, exact: true })

test('lists permitted tools, disables those without suitable layers, and adds results to the map, ready to export', async () => {
  await signIn('publisher')
  const widget = await open('CreateBuffers', 'TraceDownstream', 'ExtractData')
  await expect.element(getButton('Create Buffers')).toBeEnabled()
  await expect.element(getButton('Extract Data')).toBeDisabled()
  expect(widget.toolCountInList).toBe(2)
  await userEvent.click(getButton('Create Buffers'))
  await userEvent.click(page.getByRole('button', { name: 'Run' }))
  await expect.element(page.getByText(nls.jobSuccess)).toBeVisible()
  await expect.poll(() => widget.map.graphicsLayerIds.length).toBe(4)
  await expect.element(page.getByRole('button', { name: /^Export/ })).toBeVisible()
  // Going back to the list focuses the tool that was open, and the results stay available.
  await userEvent.click(page.getByRole('button', { name: nls.allTools }))
  await expect.element(getButton('Create Buffers')).toHaveFocus()
  await userEvent.click(page.getByRole('button', { name: nls.results }))
  await expect.element(page.getByText(nls.jobSuccess)).toBeVisible()
})

test('a third-party form opens and closes like the built-in ones, and a tool without a form isn’t listed', async () => {
  let form: Control
  class ThirdPartyForm extends Control {
    override startup() {
      super.startup()
      form = this
    }
    _setTitleAttr(title: string) {
      this.domNode.textContent = `A form for ${title}`
    }
  }
  registry.add({ 'widgets/Own/Form': async () => ({ default: ThirdPartyForm }) })
  await signIn('publisher')
  const config = {
    analysisTools: [
      { name: 'CreateBuffers' },
      { name: 'MergeLayers', controlID: 'widgets/Own/Form' },
      { name: 'DissolveBoundaries', controlID: 'corvane/controls/analysis/NotHere' },
    ],
  }
  const widget = await openWidget<Widget>('Analysis', { map: await openWebMap('city-regions'), config })
  await getButton('Merge Layers').click()
  await expect.element(page.getByText('A form for Merge Layers')).toBeVisible()
  form!.emit('start', {})
  form!.emit('job-status', { jobId: 'a', jobStatus: 'corvaneJobSucceeded', message: 'All merged' })
  await expect.element(page.getByText('All merged')).toBeVisible()
  expect(widget.domNode.querySelector('.job-message.waiting')).toBe(null)
  widget.onClose()
  widget.onOpen()
  await getButton(nls.allTools).click()
  await expect.element(getButton('Merge Layers')).toHaveFocus()
  expect(widget.toolCountInList).toBe(2)
})

test('a job that the service is still canceling counts as stopped, and one that timed out as failed', async () => {
  await signIn('publisher')
  const widget = await open('CreateBuffers')
  await expect.element(getButton('Run Analysis')).toBeVisible()
  const { fetch } = window
  const response = { jobId: 'j', jobStatus: '', messages: [] }
  vi.spyOn(window, 'fetch').mockImplementation(async (input, init) => {
    const url = input instanceof Request ? input.url : String(input)
    return url.includes('/submitJob') ? Response.json(response) : fetch(input, init)
  })
  for (const [jobStatus, text] of [
    ['corvaneJobCancelling', nls.jobStopped],
    ['corvaneJobTimedOut', nls.jobFailed],
  ]) {
    response.jobStatus = jobStatus!
    await getButton('Run Analysis').click()
    await expect.element(page.getByText(text!, { exact: true })).toBeVisible()
    widget.showForm()
  }
  vi.restoreAllMocks()
})

test('an empty result shows a message, and the map doesn’t change', async () => {
  await signIn('publisher')
  const widget = await open('CreateBuffers')
  await expect.element(getButton('Run Analysis')).toBeVisible()
  const form = controlOf(widget.domNode.querySelector('.corvaneAnalysis')!)!
  const { extent, graphicsLayerIds } = widget.map
  const before = [...graphicsLayerIds]
  form.emit('start', {})
  const collection = { layerDefinition: { fields: [] }, featureSet: { features: [] } }
  form.emit('job-result', { paramName: 'bufferLayer', value: collection })
  await expect.element(page.getByText('No results found.')).toBeVisible()
  expect(widget.map.extent).toEqual(extent)
  expect(widget.map.graphicsLayerIds).toEqual(before)
})

test('if two tools are opened in quick succession, the later one stays open', async () => {
  await signIn('publisher')
  const widget = await open('CreateBuffers', 'AggregatePoints')
  await getButton('Create Buffers').click()
  widget._switchToPrevious()
  await getButton('Aggregate Points').click()
  await expect.element(page.getByRole('form', { name: 'Aggregate Points' })).toBeVisible()
  await vi.waitFor(() => expect(widget.domNode.querySelectorAll('form').length).toBe(1))
  expect(widget.domNode.querySelector('form')!.ariaLabel).toBe('Aggregate Points')
})

test('users without the privilege see a message, and the next user who signs in gets their own tools', async () => {
  await signIn('viewer')
  const widget = await open('CreateBuffers', 'AggregatePoints')
  await expect.element(page.getByText(nls.privilegeError)).toBeVisible()
  const signInButton = page.getByRole('button', { name: 'Sign in' })
  expect(signInButton.elements()).toEqual([])
  IdentityManager.destroyCredentials()
  widget.onSignOut()
  await expect.element(signInButton).toBeVisible()
  await signIn('publisher')
  widget.onSignIn(IdentityManager.findCredential(`${inject('services')}/portal/sharing`))
  await expect.element(getButton('Create Buffers')).toBeVisible()
  IdentityManager.destroyCredentials()
  widget.onSignOut()
  await expect.element(page.getByText(nls.privilegeError)).toBeVisible()
  expect(widget.domNode.querySelectorAll('tr').length).toBe(0)
})

test('privileges that arrive after the user has signed out are ignored', async () => {
  await signIn('publisher')
  const widget = await open('CreateBuffers', 'AggregatePoints')
  const check = widget._checkValidation()
  IdentityManager.destroyCredentials()
  widget.onSignOut()
  await check
  await expect.element(page.getByText(nls.privilegeError)).toBeVisible()
  expect(widget.privilegeUtil.getUser()).toBeNull()
})

test('on a map with every kind of layer, a tool offers only layers with records', async () => {
  await signIn('publisher')
  const widget = await openOnMap('every-kind', 'ExtractData')
  await expect.element(page.getByRole('checkbox', { name: 'Bicycle Counts' })).toBeVisible()
  const parameter = { name: 'inputLayers', geomTypes: ['*'] }
  const offered = widget._prepareLayers(await widget._getLayerObjects(), parameter)
  expect(offered.map(({ declaredClass }) => declaredClass)).not.toContain('corvane.layers.WMSLayer')
  expect(offered.filter((layer) => !('toJson' in layer))).toEqual([])
})

test('shapes that were drawn for a tool are on the map only while its form is visible', async () => {
  await signIn('publisher')
  const widget = await open('PlanRoutes', 'CalculateDensity')
  await getButton('Calculate Density').click()
  await expect.element(page.getByRole('button', { name: 'Draw' })).toBeVisible()
  const { map } = widget
  const form = widget.domNode.querySelector('.corvaneAnalysis form')!.parentElement!
  const { bounds } = controlOf(form) as CalculateDensity
  bounds.drawButton!.activate()
  bounds.drawButton!.toolbar!.emit('draw-end', { geometry: map.extent } as never)
  const getVisibility = () => map.graphics.graphics.map(({ visible }) => visible)
  expect(getVisibility()).toEqual([true])
  widget.onClose()
  expect(getVisibility()).toEqual([false])
  widget.onOpen()
  expect(getVisibility()).toEqual([true])
  expect(bounds.hasValue).toBe(true)
  widget._switchToPrevious()
  expect(getVisibility()).toEqual([false])
})
