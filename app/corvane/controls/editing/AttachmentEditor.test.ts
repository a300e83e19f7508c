import { afterEach, expect, inject, it, vi } from 'vitest'
import Point from '../../geometry/Point'
import Graphic from '../../graphic'
import FeatureLayer from '../../layers/FeatureLayer'
import GraphicsLayer from '../../layers/GraphicsLayer'
import whenLoaded from '../../layers/whenLoaded'
import AttachmentEditor from './AttachmentEditor'

let editor: AttachmentEditor
afterEach(() => {
  editor.destroy()
  vi.restoreAllMocks()
})

const getLayerPath = (name: string) => `/demo/server/rest/services/${name}/FeatureServer/0`

async function open(name = 'CitizenRequests'): Promise<FeatureLayer> {
  editor = new AttachmentEditor()
  document.body.append(editor.domNode)
  return whenLoaded(new FeatureLayer(inject('services') + getLayerPath(name)))
}

async function addRequest(layer: FeatureLayer): Promise<Graphic> {
  const feature = new Graphic(new Point(20, -70, 4326), null, { KIND: 1, STATUS: 'new' })
  await layer.applyEdits([feature])
  return feature
}

const list = () => editor.domNode.querySelector('.files')!
const names = () => [...list().querySelectorAll('.name')].map(({ textContent }) => textContent)
const failures = () => [...editor.domNode.querySelectorAll('.failure > span')].map((node) => node.textContent)
const getPendingText = () => editor.domNode.querySelector('.upload')?.textContent
const pressButton = (name: string) =>
  [...editor.domNode.querySelectorAll('button')]
    .find(({ textContent, ariaLabel }) => name === (ariaLabel ?? textContent))!
    .click()

function selectFile(name: string): void {
  const field = editor.domNode.querySelector('input')!
  const files = new DataTransfer()
  files.items.add(new File(['A lamp.'], name, { type: 'text/plain' }))
  field.files = files.files
  field.dispatchEvent(new Event('change'))
}

it('adds files, shows them with links, and deletes them', async () => {
  const layer = await open()
  const feature = await addRequest(layer)
  editor.showAttachments(feature)
  await expect.poll(() => list().ariaBusy !== 'true' && list().textContent).toBe('None')
  selectFile('a  lamp.txt')
  selectFile('pole.txt')
  await expect.poll(names).toHaveLength(2)
  expect(names().toSorted()).toEqual(['a__lamp.txt', 'pole.txt'])
  const link = list().querySelector('a')!
  expect(link.href).toMatch(new RegExp(`/${feature.attributes['OBJECTID']}/attachments/\\d+$`))
  expect(await (await fetch(link.href)).text()).toBe('A lamp.')
  pressButton('Delete pole.txt')
  await expect.poll(names).toEqual(['a__lamp.txt'])
  // The second click of a double click must not delete the next file.
  list()
    .querySelector('button')!
    .dispatchEvent(new MouseEvent('click', { detail: 2 }))
  expect(list().querySelector('[inert]')).toBeNull()
  pressButton('Delete a__lamp.txt')
  await expect.poll(() => list().textContent).toBe('None')
  await layer.applyEdits(null, null, [feature])
})

it("says why a file couldn't be added or deleted, and retries", async () => {
  const layer = await open()
  const feature = await addRequest(layer)
  // Same name and size as the next file, but different content.
  const form = new FormData()
  form.append('attachment', new File(['A post.'], 'lamp.txt', { type: 'text/plain' }))
  await layer.addAttachment(feature.attributes['OBJECTID'] as number, form)
  editor.showAttachments(feature)
  await expect.poll(names).toEqual(['lamp.txt'])
  const addSpy = vi.spyOn(layer, 'addAttachment').mockRejectedValueOnce(new Error('The network is down.'))
  selectFile('lamp.txt')
  await expect.poll(failures).toEqual(['lamp.txt was not added. The network is down.'])
  pressButton('Try again')
  await expect.poll(names).toEqual(['lamp.txt', 'lamp.txt'])
  expect(failures()).toEqual([])

  addSpy.mockRejectedValueOnce(Object.assign(new Error('Bad'), { code: 400 }))
  selectFile('lamp.exe')
  await expect.poll(failures).toEqual(["lamp.exe was not added. This file type isn't supported."])
  pressButton('Dismiss')
  addSpy.mockRejectedValueOnce(Object.assign(new Error('It is too large.'), { code: 413 }))
  selectFile('lamp.mov')
  await expect.poll(failures).toEqual(['lamp.mov was not added. It is too large.'])
  expect(editor.domNode.querySelectorAll('.failure button')).toHaveLength(1)
  pressButton('Dismiss')
  const result = { objectId: 1, attachmentId: 1, success: false, error: null }
  vi.spyOn(layer, 'deleteAttachments').mockResolvedValueOnce([result])
  pressButton('Delete lamp.txt')
  await expect.poll(failures).toEqual(['lamp.txt was not deleted. Something went wrong. Try again later.'])
  expect(names()).toEqual(['lamp.txt', 'lamp.txt'])
  await layer.applyEdits(null, null, [feature])
})

it("ignores a late response with another feature's files", async () => {
  const layer = await open()
  const info = { id: 1, name: 'old.txt', url: 'https://x.example/1', objectId: 1 }
  const resolvers: ((infos: (typeof info)[]) => void)[] = []
  vi.spyOn(layer, 'queryAttachmentInfos').mockImplementation(
    () => new Promise((resolve) => resolvers.push(resolve)),
  )
  for (const OBJECTID of [1, 2]) editor.showAttachments(new Graphic({ attributes: { OBJECTID } }), layer)
  resolvers[1]!([{ ...info, id: 2, name: '<b>new</b>', objectId: 2 }])
  resolvers[0]!([info])
  await expect.poll(names).toEqual(['<b>new</b>'])
})

it('keeps a file for a new feature, and uploads it once the feature is saved', async () => {
  const layer = await open('NewRequests')
  const newFeature = new Graphic(new Point(20, -70, 4326))
  new GraphicsLayer().add(newFeature)
  editor.showAttachments(newFeature, layer)
  selectFile('lamp.txt')
  expect(getPendingText()).toContain('lamp.txt will be uploaded with the new feature')
  // The copy is uploaded, because the original file may be gone by then.
  const { file } = editor.files[0]!
  await expect.poll(() => editor.files[0]!.file).not.toBe(file)
  const copy = editor.files[0]!.file
  const addSpy = vi.spyOn(layer, 'addAttachment')
  const feature = await addRequest(layer)
  const objectId = feature.attributes['OBJECTID'] as number
  editor._chainAttachment(objectId, layer)
  await expect.poll(getPendingText).toBeUndefined()
  expect(await layer.queryAttachmentInfos(objectId)).toMatchObject([{ name: 'lamp.txt', size: 7 }])
  // Safari would send the stored copy as an empty file.
  expect((addSpy.mock.calls[0]![1] as FormData).get('attachment')).not.toBe(copy)
  // Users who may only add features see the files, but can't delete them.
  editor.showAttachments(feature, layer)
  await expect.poll(names).toEqual(['lamp.txt'])
  expect(list().querySelector('button')).toBeNull()
  expect(editor.domNode.querySelector('form')!.hidden).toBe(false)

  selectFile('other.txt')
  editor.showAttachments(newFeature)
  expect(editor.domNode.querySelector('form')!.hidden).toBe(true)
})
