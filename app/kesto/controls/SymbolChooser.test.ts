import Color from 'corvane/Color'
import { fromJson } from 'corvane/symbols/jsonUtils'
import type MapSymbol from 'corvane/symbols/MapSymbol'
import type PictureMarkerSymbol from 'corvane/symbols/PictureMarkerSymbol'
import SimpleFillSymbol from 'corvane/symbols/SimpleFillSymbol'
import SimpleLineSymbol from 'corvane/symbols/SimpleLineSymbol'
import SimpleMarkerSymbol from 'corvane/symbols/SimpleMarkerSymbol'
import freshPage from 'kesto/testPage'
import { beforeEach, expect, it, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import Transparency from './_Transparency'
import ColorPicker from './ColorPicker'
import SymbolChooser, { type SymbolChooserOptions } from './SymbolChooser'
import SymbolPicker from './SymbolPicker'

let layout: HTMLElement
beforeEach(() => (layout = freshPage()))

function show(options: SymbolChooserOptions) {
  const chooser = new SymbolChooser(options).placeAt(layout)
  const events: string[] = []
  const changes: MapSymbol[] = []
  chooser.on('change', (symbol) => {
    events.push('change')
    changes.push(symbol)
  })
  chooser.on('resize', () => events.push('resize'))
  return { chooser, events, changes }
}

const item = (name: string) => page.getByRole('button', { name, exact: true })

it('shows a marker, and builds a symbol from the settings', () => {
  const outline = new SimpleLineSymbol('dash', 'red', 1.6)
  const symbol = new SimpleMarkerSymbol('square', 20, outline, [0, 0, 128, 128 / 255]).setAngle(30)
  const { chooser, events } = show({ symbol })
  const built = chooser.getSymbol() as SimpleMarkerSymbol
  expect(built).toMatchObject({ style: 'square', size: 20, angle: 30, outline: { style: 'solid', width: 2 } })
  expect(built.color!.a).toBe(0.5)
  expect(symbol.outline!.style).toBe('dash')
  expect(events).toEqual([])
})

it('returns a marker in its original size', () => {
  const json = { type: 'corvaneSMS', style: 'corvaneSMSSquare', color: [255, 0, 0, 255], size: 10 }
  const { chooser } = show({ symbol: fromJson(json)! })
  expect(chooser.getSymbol()!.toJson()).toMatchObject(json)
})

it.each(['cross', 'x'] as const)('draws the marker "%s" in the selected color', async (style) => {
  const blue = new SimpleLineSymbol('solid', 'blue', 2)
  const { chooser } = show({ symbol: new SimpleMarkerSymbol(style, 20, blue, 'black') })
  const getColor = () => (chooser.getSymbol() as SimpleMarkerSymbol).outline!.color!.toHex()
  expect(getColor()).toBe('#0000ff')
  await page.getByRole('button', { name: 'Color', exact: true }).click()
  await page.getByRole('textbox', { name: 'Hex' }).fill('#ff0000')
  expect(getColor()).toBe('#ff0000')
})

it('selecting another marker changes the shape but not the color, and "resize" fires if an image has no color settings', async () => {
  const { chooser, events, changes } = show({ type: 'marker' })
  await item('Diamond').click()
  expect(changes.at(-1)).toMatchObject({ style: 'diamond', size: 24, color: { b: 128, a: 0.5 } })
  await page.getByLabelText('Size').fill('40')
  expect(changes.at(-1)).toMatchObject({ size: 40 })
  // Symbols that were returned earlier don't change.
  expect(changes[0]).toMatchObject({ size: 24 })
  events.length = 0
  await page.getByLabelText('Symbol set').selectOptions('Pins and flags')
  await item('Red pin').click()
  expect(events).toEqual(['change', 'resize'])
  const pin = chooser.getSymbol() as PictureMarkerSymbol
  expect(pin).toMatchObject({ width: 40, height: 40, yoffset: 20 })
  await item('Blue pin').click()
  expect(events).toEqual(['change', 'resize', 'change'])
})

it('requests each set of symbols once, and still shows the others if one fails', async () => {
  const fetchSpy = vi.spyOn(window, 'fetch')
  const error = vi.spyOn(console, 'error').mockImplementation(() => {})
  fetchSpy.mockImplementationOnce(async () => new Response('', { status: 404 }))
  show({ type: 'marker' })
  await vi.waitFor(() => expect(error).toHaveBeenCalledWith('get point symbol failed', expect.anything()))
  const sets = page.getByLabelText('Symbol set')
  for (const name of ['Arrows', 'Shapes', 'Arrows', 'Shapes']) await sets.selectOptions(name)
  await expect.element(item('Arrow north')).not.toBeInTheDocument()
  await sets.selectOptions('Arrows')
  await expect.element(item('Arrow north')).toBeVisible()
  expect(fetchSpy).toHaveBeenCalledTimes(2)
  vi.restoreAllMocks()
})

it('edits lines and areas, and selecting a symbol from the table replaces all settings', async () => {
  const { chooser, events } = show({ type: 'line' })
  expect(chooser.getSymbol()!.toJson()).toMatchObject({ width: 3, color: [79, 129, 189, 255] })
  await item('Red dashes').click()
  expect(chooser.getSymbol()).toMatchObject({ style: 'dash', width: 3, color: { r: 211 } })
  const outline = new SimpleLineSymbol('dot', 'black', 2)
  chooser.showBySymbol(new SimpleFillSymbol('cross', outline, [255, 0, 0, 0.3]))
  const fill = chooser.getSymbol() as SimpleFillSymbol
  expect(fill).toMatchObject({
    style: 'solid',
    color: { r: 255, a: 0.3 },
    outline: { style: 'solid', width: 2 },
  })
  expect(events).toEqual(['change'])
  await page.getByLabelText('Outline width').fill('3.7')
  expect((chooser.getSymbol() as SimpleFillSymbol).outline!.width).toBe(3)
  chooser.showBySymbol({ type: 'simplefillsymbol' })
  expect(chooser.getSymbol()).toBeNull()
})

it('the symbol dialog stays open while a color is selected, and closes on a click elsewhere', async () => {
  const picker = new SymbolPicker({ type: 'fill' }).placeAt(layout)
  const changes = vi.fn()
  picker.on('change', changes)
  await page.getByRole('button', { name: 'Select a symbol' }).click()
  const dialog = page.getByRole('dialog', { name: 'Select a symbol' })
  await expect.element(dialog).toBeVisible()
  await page.getByRole('button', { name: 'Color', exact: true }).click()
  await page.getByRole('textbox', { name: 'Hex' }).fill('#ff0000')
  await page.getByRole('textbox', { name: 'Green' }).click()
  expect(changes.mock.lastCall![0].color.toHex()).toBe('#ff0000')
  expect(picker.domNode.querySelector('path')!.getAttribute('fill')).toContain('255, 0, 0')
  await expect.element(dialog).toBeVisible()
  // Escape closes one dialog at a time.
  await userEvent.keyboard('{Escape}')
  await expect.element(page.getByRole('textbox', { name: 'Hex' })).not.toBeInTheDocument()
  await expect.element(dialog).toBeVisible()
  await userEvent.click(document.documentElement, { position: { x: 2, y: 2 } })
  await expect.element(dialog).not.toBeInTheDocument()
  picker.reset()
  expect(picker.getSymbol()).toBeNull()
  expect(picker.domNode.childElementCount).toBe(0)
})

it('"change" fires for a new color, but not for a new opacity', () => {
  const picker = new ColorPicker().placeAt(layout)
  const change = vi.fn()
  picker.on('change', change)
  const color = new Color([204, 204, 204, 0.2])
  picker.setColor(color)
  picker.setColor('#f00' as never)
  expect(change).not.toHaveBeenCalled()
  expect(picker.getColor()).toBe(color)
  picker.picker.setColor('#102030', true)
  expect(change).not.toHaveBeenCalled()
  picker.picker.value = '#203040'
  expect(change.mock.calls[0]![0].toHex()).toBe('#203040')
  expect(picker.getColor().a).toBe(1)
})

it('a color can be mixed by pointer and by keyboard', async () => {
  const picker = new ColorPicker({ color: '#ff0000' }).placeAt(layout)
  await page.getByRole('button', { name: 'Color' }).click()
  const shades = page.getByRole('slider', { name: 'Saturation and brightness' })
  ;(shades.element() as HTMLElement).focus()
  await userEvent.keyboard('{ArrowDown}{ArrowDown}{ArrowLeft}')
  expect(picker.getColor().toHex()).toBe('#fa0202')
  const box = shades.element().parentElement!
  await userEvent.click(box, { position: { x: box.clientWidth / 2, y: 0.4 } })
  const { r, g, b } = picker.getColor()
  expect([r, g, b]).toEqual([254, 127, 127])
})

it.each([
  [0.3, 70, 0.3],
  [0.333, 67, 0.33],
  [1, 0, 1],
  [0, 100, 0],
])('shows the opacity %d as a transparency of %d percent', (alpha, percentage, result) => {
  const slider = new Transparency({ alpha })
  expect(slider.opacitySlider.value).toBe(String(percentage))
  expect(slider.getAlpha()).toBe(result)
})
