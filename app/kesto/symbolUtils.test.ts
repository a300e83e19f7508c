import 'kesto/testPage'
import ClassBreaksRenderer from 'corvane/renderers/ClassBreaksRenderer'
import SimpleRenderer from 'corvane/renderers/SimpleRenderer'
import type MapSymbol from 'corvane/symbols/MapSymbol'
import PictureMarkerSymbol from 'corvane/symbols/PictureMarkerSymbol'
import SimpleFillSymbol from 'corvane/symbols/SimpleFillSymbol'
import SimpleLineSymbol from 'corvane/symbols/SimpleLineSymbol'
import SimpleMarkerSymbol from 'corvane/symbols/SimpleMarkerSymbol'
import TextSymbol from 'corvane/symbols/TextSymbol'
import { expect, it, vi } from 'vitest'
import rendererUtils from './rendererUtils'
import symbolUtils from './symbolUtils'

it.each<[string, MapSymbol, [number, number] | null]>([
  ['a marker with space around it', new SimpleMarkerSymbol('circle', 18), [30, 30]],
  ['a large marker', new SimpleMarkerSymbol('circle', 200), [125, 125]],
  ['a picture marker', new PictureMarkerSymbol('https://localhost/a.png', 64, 20), [64, 64]],
  ['nothing for a picture marker without a URL', new PictureMarkerSymbol('http://', 64, 20), null],
  ['a line', new SimpleLineSymbol(), [190, 20]],
  ['an area', new SimpleFillSymbol(), [80, 30]],
  ['text', new TextSymbol('Text'), [80, 30]],
])('draws %s', (_, symbol, size) => {
  const drawing = symbolUtils.createSymbolNode(symbol)?.querySelector('svg')
  const actualSize = drawing && [drawing.width.baseVal.value, drawing.height.baseVal.value]
  expect(actualSize ?? null).toEqual(size)
})

it('fits a drawing into a given size', () => {
  const node = symbolUtils.createSymbolNode(new SimpleMarkerSymbol('square', 100), { width: 40, height: 30 })!
  document.body.append(node)
  const { width, height } = node.querySelector('path')!.getBoundingClientRect()
  expect([Math.round(width), Math.round(height)]).toEqual([25, 25])
  node.remove()
})

it('gives a new default symbol each time', () => {
  symbolUtils.getDefaultFillSymbol().setColor('red')
  expect(symbolUtils.getDefaultFillSymbol().toJson().color).toEqual([79, 129, 189, 255])
  expect(symbolUtils.getDefaultMarkerSymbol().toJson()).toMatchObject({ size: 18, color: [0, 0, 128, 128] })
})

it('copies symbols and renderers, and never throws', () => {
  const error = vi.spyOn(console, 'error').mockImplementation(() => {})
  const symbol = symbolUtils.getDefaultMarkerSymbol()
  const copy = symbolUtils.cloneSymbol(symbol)
  expect(copy).toEqual(symbol)
  expect(copy).not.toBe(symbol)
  const renderer = rendererUtils.cloneRenderer(new SimpleRenderer(symbol))
  expect(rendererUtils.isSimpleRenderer(renderer)).toBe(true)
  expect(symbolUtils.cloneSymbol(null)).toBeNull()
  const broken = new ClassBreaksRenderer(null)
  broken.toJson = () => {
    throw new Error('broken')
  }
  expect(rendererUtils.cloneRenderer(broken)).toBeNull()
  expect(error).toHaveBeenCalled()
  error.mockRestore()
})
