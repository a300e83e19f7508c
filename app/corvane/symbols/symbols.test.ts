import { expect, it } from 'vitest'
import Color from '../Color'
import Font from './Font'
import { fromJson } from './jsonUtils'
import type { SymbolJSON } from './MapSymbol'
import { drawSymbol } from './preview'
import type SimpleMarkerSymbol from './SimpleMarkerSymbol'

const outline = { type: 'corvaneSLS', style: 'corvaneSLSShortDashDot', color: [0, 0, 128, 255], width: 1.5 }
const placement = { angle: 30, xoffset: 3, yoffset: -1.5 }

it.each<SymbolJSON>([
  {
    type: 'corvaneSMS',
    style: 'corvaneSMSDiamond',
    color: [10, 20, 30, 128],
    size: 10,
    ...placement,
    outline,
  },
  { type: 'corvaneSMS', style: 'corvaneSMSPath', color: null, size: 7, ...placement, path: 'M0 0H9V9Z' },
  { type: 'corvanePMS', url: 'https://example.org/pin.png', width: 16, height: 10, ...placement },
  {
    type: 'corvanePMS',
    imageData: 'R0lGODlh',
    contentType: 'image/gif',
    width: 16,
    height: 10,
    ...placement,
  },
  { ...outline, style: 'corvaneSLSNull' },
  { ...outline, type: 'corvaneCLS', cap: 'corvaneLCSRound', join: 'corvaneLJSBevel', miterLimit: 3 },
  { type: 'corvaneSFS', style: 'corvaneSFSBackwardDiagonal', color: [1, 2, 3, 255], outline },
  {
    type: 'corvanePFS',
    url: 'tile.png',
    width: 6,
    height: 6,
    xscale: 2,
    yscale: 1,
    xoffset: 0,
    yoffset: 3,
    outline,
  },
  {
    type: 'corvaneTS',
    color: [0, 0, 0, 255],
    backgroundColor: null,
    borderLineColor: null,
    borderLineSize: 0,
    haloColor: [255, 255, 255, 255],
    haloSize: 1.5,
    verticalAlignment: 'middle',
    horizontalAlignment: 'left',
    rightToLeft: false,
    ...placement,
    text: 'Łódź',
    rotated: false,
    kerning: true,
    font: { family: 'Arial', size: 9, style: 'italic', weight: 'bold', decoration: 'underline' },
  },
])("reading and writing $type $style doesn't change it", (json) => {
  expect(fromJson(json)!.toJson()).toEqual(json)
})

it('sizes are converted from points to pixels', () => {
  const symbol = fromJson({ type: 'corvaneSMS', size: 9, outline }) as SimpleMarkerSymbol
  expect([symbol.size, symbol.outline!.width, symbol.style]).toEqual([12, 2, 'circle'])
  expect(fromJson({ type: 'corvaneSomething' })).toBeNull()
})

it('colors can be read in all formats', () => {
  const formats = ['#ff8000', 'rgb(255, 128, 0)', [255, 128, 0], { r: 255, g: 128, b: 0 }]
  expect(formats.map((format) => new Color(format as string).toHex())).toEqual(Array(4).fill('#ff8000'))
  expect(new Color('rgba(1, 2, 3, 0.5)').toJson()).toEqual([1, 2, 3, 128])
  expect(Color.fromJson([0, 128, 0, 255]).toCss(true)).toBe(new Color('green').toCss(true))
})

it('a preview fits its size, and can have its own opacity and shape', () => {
  const symbol = fromJson({ type: 'corvaneSFS', style: 'corvaneSFSSolid', color: [255, 0, 0, 255], outline })!
  const path = 'M -100,-50 L 100,-50 L 100,50 L -100,50 Z E'
  const options = { width: 125, height: 125, opacity: 0.5, shape: { type: 'path', path } } as const
  const preview = drawSymbol(symbol, options)
  expect(preview.querySelector('g')!.getAttribute('transform')).toContain('scale(0.6)')
  expect(preview.querySelector('path')!.getAttribute('fill')).toBe('rgba(255, 0, 0, 0.5)')
  expect(preview.querySelector('path')!.getAttribute('stroke')).toBe('rgba(0, 0, 128, 0.5)')
  // The original symbol doesn't change.
  expect(symbol.color!.a).toBe(1)
})

it.each([
  ['Arial', 'Arial, sans-serif'],
  ['Open Sans', '"Open Sans", sans-serif'],
  ['serif', 'serif'],
  ['Courier, monospace', 'Courier, monospace'],
])('a missing font is replaced by a sans-serif one: %s', (family, expected) => {
  expect(new Font(12, 'normal', 'normal', 'normal', family).toCss()).toBe(
    `normal normal normal 12px ${expected}`,
  )
})
