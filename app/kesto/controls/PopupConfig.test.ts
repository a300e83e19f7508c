import { beforeEach, expect, inject, test, vi } from 'vitest'
import freshPage from '../testPage'
import PopupConfig from './PopupConfig'

let layout: HTMLElement

beforeEach(() => {
  layout = freshPage()
})

const text = 'corvaneFieldTypeString'
const openMenu = (config: PopupConfig) => {
  config.menu!.btnNode.click()
  return [...config.domNode.querySelectorAll<HTMLElement>('.menu-item')]
}

test('fields can be listed, reordered, and inserted into the title', () => {
  const fields = [
    { name: 'A', type: text, visible: false },
    { name: 'B', alias: '<i>B</i>', type: text },
    { name: 'separator', type: text },
    { name: 'SHAPE', type: 'corvaneFieldTypeGeometry' },
  ]
  const config = new PopupConfig({ title: 'No. ', fields }).placeAt(layout)
  const b = { name: 'B', alias: '<i>B</i>', type: text }
  const last = { name: 'separator', alias: 'separator', type: text }
  expect(config.getConfig()).toEqual({ title: 'No.', fields: [b, last] })
  const items = openMenu(config)
  expect(items.map((item) => item.textContent)).toEqual(['A {A}', 'B {B}', 'separator {separator}'])
  items[1]!.click()
  expect(config.getConfig().title).toBe('No. ${B}')
  config.fieldsTable.getRows()[2]!.querySelector<HTMLElement>('.row-up-div')!.click()
  expect(config.getConfig().fields).toEqual([last, b])
})

test("shows the fields of the last requested layer, or none if it can't be read", async () => {
  const error = vi.spyOn(console, 'error').mockImplementation(() => {})
  const server = `${inject('services')}/server/rest/services`
  const config = new PopupConfig({
    url: `${inject('services')}/switch/late:500/server/rest/services/World/MapServer/0`,
  })
  config.placeAt(layout)
  await config.setUrl(` ${server}/World/MapServer/0 `)
  const { fields } = config.getConfig()
  expect(fields.length).toBeGreaterThan(2)
  expect(new Set(fields.map(({ name }) => name)).size).toBe(fields.length)
  expect(fields.every(({ type }) => type.startsWith('corvaneFieldType'))).toBe(true)

  await config.setUrl(`${server}/Nothing/MapServer/0`)
  expect(error).toHaveBeenLastCalledWith('request layer info failed', expect.anything())
  expect(config.getConfig().fields).toEqual([])
  expect(openMenu(config).map((item) => item.textContent)).toEqual(['No fields'])
  error.mockRestore()
})
