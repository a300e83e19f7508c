import ValidationTextBox from 'toolkit/ValidationTextBox'
import { afterEach, expect, inject, it, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import Point from '../geometry/Point'
import Graphic, { type Attributes } from '../graphic'
import FeatureLayer from '../layers/FeatureLayer'
import type { FieldJSON } from '../layers/Field'
import whenLoaded from '../layers/whenLoaded'
import AttributeInspector, { type LayerInfo } from './AttributeInspector'

let inspector: AttributeInspector
let changes: unknown[][]

afterEach(() => {
  inspector.destroy()
  document.body.replaceChildren()
  vi.restoreAllMocks()
})

function open(...layerInfos: LayerInfo[]): AttributeInspector {
  inspector = new AttributeInspector({ layerInfos })
  document.body.append(inspector.domNode)
  changes = []
  inspector.on('attribute-change', ({ fieldName, fieldValue }) => changes.push([fieldName, fieldValue]))
  return inspector
}

const field = (name: string, type: string, options: Partial<FieldJSON> = {}): FieldJSON => ({
  name,
  type: `corvaneFieldType${type}`,
  nullable: true,
  ...options,
})

const createSizeDomain = (...names: string[]) => ({
  type: 'codedValue' as const,
  codedValues: names.map((name, index) => ({ code: String(index + 1), name })),
})

/** A layer that exists only in the page. */
async function createLayer(fields: FieldJSON[], records: Attributes[], definition: object = {}) {
  const layerDefinition = {
    name: 'Trees',
    objectIdField: 'ID',
    fields: [field('ID', 'OID'), ...fields],
    ...definition,
  }
  const features = records.map((attributes, index) => ({ attributes: { ID: index + 1, ...attributes } }))
  const layer = new FeatureLayer({ layerDefinition, featureSet: { features } }).setEditable(true)
  return whenLoaded(layer)
}

const labels = () =>
  [...inspector.domNode.querySelectorAll('.atiLabel')].map(({ textContent }) => textContent.trim())

const getLayerName = () => inspector.domNode.querySelector('.atiLayerName')!.textContent

function getRow(label: string) {
  const row = [...inspector.domNode.querySelectorAll('tr')].find(
    (candidate) => candidate.querySelector('label')!.textContent === label,
  )!
  const problem = () => row.querySelector('.atiProblem > span')?.textContent ?? ''
  const note = () => row.querySelector('.atiNote')!.textContent
  const clickButton = (name: string) =>
    [...row.querySelectorAll('button')].find(({ textContent }) => textContent === name)!.click()
  const box =
    row.querySelector<HTMLInputElement>('.editing-area') ??
    row.querySelector<HTMLInputElement>('input, select, textarea, .atiReadOnly')!
  const getSelectedText = () => (box as unknown as HTMLSelectElement).selectedOptions[0]?.text
  return { row, box, problem, note, clickButton, getSelectedText }
}

async function enter(label: string, text: string): Promise<void> {
  const { box } = getRow(label)
  if (box instanceof HTMLSelectElement) await userEvent.selectOptions(box, text)
  else await userEvent.fill(box, text)
  box.blur()
}

it("gives each field a suitable editor, and reports values in the field's type", async () => {
  const fields = [
    field('NAME', 'String', { length: 5, nullable: false }),
    field('SIZE', 'SmallInteger', { domain: createSizeDomain('Small', 'Tall') }),
    field('AGE', 'Integer'),
    field('GIRTH', 'Double', { domain: { type: 'range', range: [0, 9] } }),
    field('PLANTED', 'Date'),
    field('SEEN', 'Date'),
    field('NOTE', 'String', { alias: 'Remark' }),
    field('FIXED', 'String', { editable: false }),
  ]
  const planted = new Date(2020, 4, 17, 15, 20, 30).getTime()
  const evil = '<b>Old</b><img src=x onerror="document.title = 1">'
  const layer = await createLayer(fields, [
    { NAME: 'Lime', SIZE: 2, GIRTH: 1.5, PLANTED: planted, NOTE: evil, FIXED: '<i>' },
  ])
  const customField = new ValidationTextBox({ label: 'Own' })
  const hidden = ['AGE', 'SIZE']
  open({ featureLayer: layer, hideFields: hidden, showObjectID: true })
  inspector.showFeature(layer.graphics[0]!)
  expect(labels()).toEqual(['ID', 'NAME', 'GIRTH', 'PLANTED', 'SEEN', 'Remark', 'FIXED'])
  inspector.destroy()

  const names = ['NAME', 'SIZE', 'AGE', 'GIRTH', 'PLANTED', 'SEEN', 'NOTE', 'FIXED', 'GONE']
  const fieldInfos = names.map((fieldName) => ({
    fieldName,
    ...(fieldName === 'SEEN' && { format: { time: true } }),
    ...(fieldName === 'NOTE' && { stringFieldOption: AttributeInspector.STRING_FIELD_OPTION_RICHTEXT }),
  }))
  open({ featureLayer: layer, fieldInfos })
  inspector.showFeature(layer.graphics[0]!)
  expect(labels()).toEqual(['NAME', 'SIZE', 'AGE', 'GIRTH', 'PLANTED', 'SEEN', 'Remark', 'FIXED'])
  expect(getRow('SIZE').getSelectedText()).toBe('Tall')
  expect(getRow('Remark').box.innerHTML).toBe('<b>Old</b><img src="x">')
  expect(getRow('FIXED').box.textContent).toBe('<i>')
  expect(changes).toEqual([])

  // Events from the text editor's color picker aren't a change if the text is the same.
  const color = getRow('Remark').row.querySelector('input')!
  for (const type of ['input', 'change', 'focusout']) color.dispatchEvent(new Event(type, { bubbles: true }))
  expect(changes).toEqual([])

  await enter('SIZE', 'Small')
  await enter('AGE', '1.5')
  await enter('AGE', '12')
  await enter('GIRTH', '1e1')
  await enter('GIRTH', '9')
  await enter('PLANTED', '2021-05-18')
  await enter('SEEN', '2021-05-18')
  await enter('Remark', 'New')
  await enter('NAME', ' Ash ')
  await enter('NAME', '')
  // Entering the same value again isn't a change.
  await enter('SIZE', 'Small')
  expect(changes).toEqual([
    ['SIZE', 1],
    ['AGE', 12],
    ['GIRTH', 9],
    // The time of day is preserved, though it isn't shown.
    ['PLANTED', new Date(2021, 4, 18, 15, 20, 30).getTime()],
    ['SEEN', new Date(2021, 4, 18).getTime()],
    ['NOTE', expect.stringContaining('New')],
    ['NAME', 'Ash'],
  ])
  expect(getRow('NAME').problem()).toBe('This field is required.')
  expect(inspector.isValid()).toBe(false)
  expect(layer.graphics[0]!.attributes['NAME']).toBe('Lime')
  getRow('NAME').clickButton('Reset')
  expect([getRow('NAME').box.value, inspector.isValid()]).toEqual(['Lime', true])

  // The table doesn't destroy a control that the caller supplied.
  inspector.destroy()
  open({ featureLayer: layer, fieldInfos: [{ fieldName: 'NAME', customField }] })
  inspector.showFeature(layer.graphics[0]!)
  expect([customField.value, changes]).toEqual(['Lime', []])
  customField.value = 'Elm'
  expect(changes).toEqual([['NAME', 'Elm']])
  inspector.destroy()
  expect(customField.destroyed).toBe(false)
})

it('`enteredValues` includes text that the user is still typing, but only complete numbers', async () => {
  const fields = [field('NAME', 'String', { length: 5 }), field('GIRTH', 'Double'), field('NOTE', 'String')]
  const layer = await createLayer(fields, [{ NAME: 'Lime', GIRTH: 7, NOTE: 'Old' }])
  open({ featureLayer: layer, htmlFields: ['NOTE'] })
  inspector.showFeature(layer.graphics[0]!)
  const onInput = vi.fn()
  inspector.domNode.addEventListener('input', onInput)
  await userEvent.fill(getRow('NOTE').box, 'New')
  expect([onInput.mock.calls.length > 0, changes]).toEqual([true, []])
  await userEvent.type(getRow('GIRTH').box, '{Control>}a{/Control}12.5e')
  const name = getRow('NAME').box
  await userEvent.type(name, ' tree')
  expect(inspector.enteredValues).toEqual({
    before: { NAME: 'Lime', GIRTH: 7 },
    after: { NAME: 'Lime tree', GIRTH: 12.5 },
  })
  expect(name.value).toBe('Lime tree')
  inspector.discardDrafts()
  expect([inspector.enteredValues, name.value, getRow('GIRTH').box.value]).toEqual([
    { before: {}, after: {} },
    'Lime',
    '7',
  ])
})

it("clearing a date also clears its time, and a time without a date counts as today's", async () => {
  const layer = await createLayer(
    [field('SEEN', 'Date')],
    [{ SEEN: new Date(2020, 4, 17, 15, 20).getTime() }],
  )
  open({ featureLayer: layer, fieldInfos: [{ fieldName: 'SEEN', format: { time: true } }] })
  inspector.showFeature(layer.graphics[0]!)
  const [day, time] = getRow('SEEN').row.querySelectorAll('input')
  await userEvent.clear(day!)
  await expect.poll(() => changes).toEqual([['SEEN', null]])
  expect([day!.value, time!.value]).toEqual(['', ''])
  await userEvent.fill(time!, '07:30')
  time!.blur()
  expect(changes.at(-1)).toEqual(['SEEN', new Date().setHours(7, 30, 0, 0)])
})

it('saves a date without a time so that it is the same day in every time zone', async () => {
  const dateField = field('SEEN', 'Date', { format: { dateFormat: 'shortDate' } })
  const layer = await createLayer([dateField], [{ SEEN: null }])
  open({ featureLayer: layer }).showFeature(layer.graphics[0]!)
  await userEvent.fill(getRow('SEEN').row.querySelector('input')!, '2018-07-31')
  await expect.poll(() => changes.at(-1)).toEqual(['SEEN', Date.UTC(2018, 6, 31, 10)])
})

it('shows a date that is too early for the date input as text', async () => {
  const layer = await createLayer([field('SEEN', 'Date')], [{ SEEN: new Date('0001-01-01T12:00').getTime() }])
  open({ featureLayer: layer }).showFeature(layer.graphics[0]!)
  expect(getRow('SEEN').note()).toBe('Current value: 1/1/1 12:00 PM')
})

it('offers the choices of the selected feature type', async () => {
  const types = [
    { id: 1, name: 'Park' },
    { id: 2, name: 'Street', domains: { SIZE: createSizeDomain('Small') } },
  ]
  const fields = [
    field('KIND', 'Integer'),
    field('SIZE', 'String', { domain: createSizeDomain('Small', 'Tall') }),
    field('kind', 'String'),
  ]
  const definition = { typeIdField: 'KIND', types }
  const layer = await createLayer(fields, [{ KIND: 1, SIZE: '2', kind: 'old' }], definition)
  open({ featureLayer: layer }).showFeature(layer.graphics[0]!)
  expect(getRow('kind').box.value).toBe('old')
  await enter('KIND', 'Street')
  expect(changes).toEqual([['KIND', 2]])
  expect([getRow('SIZE').getSelectedText(), getRow('SIZE').note()]).toEqual([
    undefined,
    'Current value: Tall',
  ])
  expect(layer.graphics[0]!.attributes).toMatchObject({ KIND: 1, SIZE: '2' })
  await enter('KIND', 'Park')
  expect(getRow('SIZE').getSelectedText()).toBe('Tall')
  // Callers refresh the inspector after they undo a change.
  await enter('KIND', 'Street')
  inspector.refresh()
  expect([getRow('KIND').getSelectedText(), getRow('SIZE').getSelectedText()]).toEqual(['Park', 'Tall'])
  // A value that isn't among the choices can be cleared, too.
  await enter('KIND', 'Street')
  await enter('SIZE', 'None')
  expect(changes.at(-1)).toEqual(['SIZE', null])
})

it('pages through the selected features, and keeps unfinished input for each of them', async () => {
  const fields = [field('AGE', 'Integer', { domain: { type: 'range', range: [1, 99] } })]
  const layer = await createLayer(fields, [{ AGE: 1 }, { AGE: 2 }, { AGE: 3 }])
  open({ featureLayer: layer })
  expect(getLayerName()).toBe('No features selected')
  await layer.selectFeatures({ where: 'AGE > 0' })
  const paged: unknown[] = []
  inspector.on('next', ({ feature }) => paged.push(feature.attributes['AGE']))
  expect([getLayerName(), inspector.domNode.textContent]).toEqual([
    'Trees',
    expect.stringContaining('1 of 3'),
  ])

  const { box } = getRow('AGE')
  await userEvent.fill(box, '100')
  expect(getRow('AGE').problem()).toBe('Enter a value between 1 and 99.')
  inspector.next()
  expect(getRow('AGE').problem()).toBe('')
  // The value counts, though its field never lost the focus.
  await userEvent.fill(box, '30')
  inspector.next()
  expect(changes).toEqual([['AGE', 30]])
  inspector.next()
  expect([box.value, getRow('AGE').problem()]).toEqual(['100', 'Enter a value between 1 and 99.'])
  expect([paged.length, new Set(paged).size]).toEqual([3, 3])

  await layer.applyEdits(null, null, [inspector._currentFeature!])
  expect([inspector._numFeatures, box.value]).toEqual([2, expect.not.stringMatching('100')])
  layer.clearSelection()
  expect(getLayerName()).toBe('No features selected')
})

/** Opens citizen requests from the service, and saves each change immediately. */
async function openRequests(prefix = '', name = 'CitizenRequests') {
  const layerPath = `/demo/server/rest/services/${name}/FeatureServer/0`
  const { _json } = await whenLoaded(new FeatureLayer(inject('services') + layerPath))
  const layer = new FeatureLayer(inject('services') + prefix + layerPath, {
    mode: FeatureLayer.MODE_SELECTION,
    resourceInfo: _json,
  })
  await whenLoaded(layer)
  open({ featureLayer: layer, showAttachments: false })
  inspector.on('attribute-change', ({ feature, fieldName, fieldValue }) => {
    const graphic = new Graphic({ attributes: { ...feature.attributes } })
    inspector._rollbackInfo = { field: layer.getField(fieldName), graphic }
    feature.attributes[fieldName] = fieldValue
    layer.applyEdits(null, [feature]).catch(() => undefined)
  })
  return layer
}

async function addRequest(layer: FeatureLayer): Promise<Graphic> {
  const attributes = { KIND: 1, STATUS: 'assigned', PRIORITY: 2 }
  const { adds } = await layer.applyEdits([new Graphic(new Point(20, -70, 4326), null, attributes)])
  const [feature] = await layer.selectFeatures({ objectIds: [adds[0]!.objectId] })
  return feature!
}

it('keeps a value that the service rejected, says why, and can send it again', async () => {
  vi.spyOn(console, 'error').mockReturnValue()
  const layer = await openRequests()
  const feature = await addRequest(layer)
  // Two quick changes: one is refused, the other one saved.
  await enter('Type', 'Graffiti')
  await expect.poll(() => getRow('Type').problem()).toBe('Not saved. "Status" can\'t be "assigned".')
  expect([getRow('Type').getSelectedText(), feature.attributes['KIND']]).toEqual(['Graffiti', 1])
  await enter('Status', 'Done')
  await expect.poll(async () => (await layer.queryCount({ where: `STATUS = 'done'` })) > 0).toBe(true)
  getRow('Type').clickButton('Try again')
  await expect.poll(() => feature.attributes['KIND']).toBe(4)
  await expect.poll(() => getRow('Type').problem()).toBe('')
  await layer.applyEdits(null, null, [feature])
  expect(inspector._currentFeature).toBeNull()
})

it('shows a failed save beside its field, even after another feature was shown in the meantime', async () => {
  vi.spyOn(console, 'error').mockReturnValue()
  const layer = await openRequests('/switch/status:503')
  const [first, second] = [1, 2].map(
    (OBJECTID) => new Graphic({ attributes: { OBJECTID, KIND: 1, STATUS: 'new' } }),
  )
  const editsComplete = new Promise((resolve) => layer.once('edits-complete', resolve))
  inspector.showFeature(first!, layer)
  await userEvent.fill(getRow('Description').box, 'A lamp is out')
  inspector.showFeature(second!, layer)
  await editsComplete
  expect([getRow('Description').box.value, getRow('Description').problem()]).toEqual(['', ''])
  expect(first!.attributes['DESCRIPTION']).toBeUndefined()
  inspector.showFeature(first!, layer)
  expect(getRow('Description').box.value).toBe('A lamp is out')
  expect(getRow('Description').problem()).toMatch(/^Not saved\. .+/)
})

it('users who may only add features can fill in a new one, and read the others', async () => {
  const layer = await openRequests('', 'NewRequests')
  const newFeature = new Graphic(new Point(20, -70, 4326), null, { KIND: 1, STATUS: 'new' })
  inspector.showFeature(newFeature, layer)
  expect(getRow('Description').box).toBeInstanceOf(HTMLTextAreaElement)
  expect(inspector.deleteBtn.domNode.hidden).toBe(true)
  const existing = new Graphic({ attributes: { OBJECTID: 1, DESCRIPTION: 'Old' } })
  inspector.showFeature(existing, layer)
  expect(getRow('Description').box.textContent).toBe('Old')
  // The existing feature is also read-only if it is the first one that is shown.
  inspector.destroy()
  open({ featureLayer: layer }).showFeature(existing)
  inspector.showFeature(existing, layer)
  expect(getRow('Description').box.textContent).toBe('Old')
})
