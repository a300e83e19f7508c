import type CorvaneMap from 'corvane/map'
import SpatialReference from 'corvane/SpatialReference'
import type { LiveAppConfig } from 'kesto/AppConfig'
import getSavedConfig from 'kesto/getSavedConfig.fixture'
import freshPage from 'kesto/testPage'
import { afterEach, expect, inject, it } from 'vitest'
import type { OutputSystem } from '../OutputSystem'
import nls from './nls/strings.json'
import Setting from './Setting'
import templateString from './Setting.html?raw'

let page: Setting

afterEach(() => page.destroy())

function open(wkid = 102100, spatialReferences: OutputSystem[] = []): Setting {
  const layout = freshPage()
  page = new Setting({
    nls,
    templateString,
    config: { spatialReferences, kept: 1 },
    map: { spatialReference: new SpatialReference(wkid) } as CorvaneMap,
    appConfig: {
      geometryService: `${inject('services')}/server/rest/services/Utilities/Geometry/GeometryServer`,
    } as LiveAppConfig,
  })
  page.placeAt(layout)
  page.startup()
  return page
}

/** Ignores closed dialogs that are still fading out. */
const findAll = <T extends HTMLElement>(selector: string) =>
  [...document.querySelectorAll<T>(selector)].filter((node) => !node.closest('[inert]'))
const find = <T extends HTMLElement>(selector: string) => findAll<T>(selector)[0]
const boxes = () => findAll<HTMLInputElement>('.kesto-coordinate-edit input')
const unitBox = () => find<HTMLSelectElement>('.kesto-coordinate-edit select')!
const units = () => [...unitBox().options].map(({ value }) => value)
const ok = () => find('.kesto-popup .kesto-btn:not(.kesto-state-disabled, .kesto-btn-vacation)')!
const asksForTransformation = () => !find('[data-attach-point="transformDiv"]')!.hidden

async function openEditor(selector = '.add'): Promise<void> {
  find(selector)!.click()
  await expect.poll(() => find('.kesto-coordinate-edit')).toBeTruthy()
}

function type(box: HTMLInputElement, text: string): void {
  box.value = text
  box.dispatchEvent(new Event('input'))
  box.dispatchEvent(new Event('change'))
}

it('accepts only systems that exist, each once, and saves their properties for the readout', async () => {
  open()
  await openEditor()
  expect(ok().style.display).toBe('none')
  type(boxes()[0]!, '12')
  expect([boxes()[0]!.value, ok().style.display]).toEqual(['', 'none'])

  type(boxes()[0]!, '27700')
  expect(find('.wkid-label')!.textContent).toBe('OSGB 1936 / British National Grid')
  expect(units()).toHaveLength(15)
  type(boxes()[1]!, '1314')
  unitBox().value = 'KILOMETERS'
  ok().click()
  await openEditor()
  type(boxes()[0]!, '900913')
  ok().click()
  expect(page.getConfig()).toMatchObject({
    kept: 1,
    decimalPlaces: 3,
    addSeparator: true,
    spatialReferences: [
      {
        wkid: 27700,
        outputUnit: 'KILOMETERS',
        transformationWkid: 1314,
        transformForward: false,
        options: { isProjectedCS: true, spheroidCS: 4277, defaultUnit: 'METER', unitRate: 0.001 },
      },
      {
        wkid: 3857,
        outputUnit: 'METER',
        transformationWkid: null,
        options: { sameSRWithMap: true, unitRate: 1 },
      },
    ],
  })

  await openEditor()
  type(boxes()[0]!, '27700')
  ok().click()
  expect(find('.kesto-message')!.textContent).toContain(nls.REPEATING_ERROR)
  expect(getSavedConfig(page).spatialReferences).toHaveLength(2)
})

it('opens a stored system unchanged, and asks for a transformation only between different datums', async () => {
  const system = { wkid: '4277', label: 'OSGB 1936', outputUnit: 'MGRS', options: {} }
  const transformation = {
    transformationWkid: '1314',
    transformationLabel: 'Some way',
    transformForward: 'true',
  }
  open(102100, [{ ...system, ...transformation } as OutputSystem])
  await openEditor('[data-action="edit"]')
  await expect.poll(() => boxes()[0]!.value).toBe('4277')
  expect([boxes()[1]!.value, asksForTransformation()]).toEqual(['1314', true])
  expect(units()).toEqual(['', 'DECIMAL_DEGREES', 'DEGREE_MINUTE_SECONDS', 'MGRS', 'USNG'])
  type(boxes()[0]!, '4326')
  expect([boxes()[1]!.value, asksForTransformation()]).toEqual(['', false])
  ok().click()
  const { spatialReferences } = getSavedConfig(page)
  expect(spatialReferences).toMatchObject([{ wkid: 4326, outputUnit: 'MGRS', transformationWkid: null }])
})

it("shows a system's own unit as the default", async () => {
  open(102100, [{ wkid: 4326, label: 'WGS 84', outputUnit: 'DEGREE', options: {} } as OutputSystem])
  await openEditor('[data-action="edit"]')
  await expect.poll(() => boxes()[0]!.value).toBe('4326')
  expect(unitBox().selectedOptions[0]?.text).toBe(nls.Default)
})

it.each([
  ['27700', 'DECIMAL_DEGREES', 1],
  ['2263', 'METER', 0.3048006096012192],
  // The unit of its geographic system is grads.
  ['27572', 'DECIMAL_DEGREES', 0.9],
])('system %s has the right conversion factor for the unit %s', async (wkid, unit, rate) => {
  open()
  await openEditor()
  type(boxes()[0]!, wkid)
  unitBox().value = unit
  ok().click()
  expect(getSavedConfig(page).spatialReferences![0]!.options.unitRate).toBeCloseTo(rate, 15)
})

it('offers only length units for the coordinate system of a projected map', async () => {
  open(27700)
  await openEditor()
  type(boxes()[0]!, '27700')
  expect(units()).toContain('FOOT')
  expect(units()).not.toContain('MGRS')
})
