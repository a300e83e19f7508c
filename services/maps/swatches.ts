import { createCanvas, type SKRSContext2D } from '@napi-rs/canvas'
import { defaultSizes } from '../../rules/drawing/symbols'
import { dotSymbol } from './drawing/paintDots'
import { heatSymbol } from './drawing/paintHeat'
import Symbols from './drawing/symbols'
import type { DrawingInfo, MapSymbol, Renderer } from './drawing/types'

export interface Swatch {
  label: string
  /** The values that the symbol stands for. If missing, it stands for all others. */
  values?: (string | number)[]
  symbol: MapSymbol
}

/** The legend of a renderer, in the renderer's order. */
export function swatchesOf(
  renderer: Renderer | undefined,
  fields: { name: string; alias?: string }[] = [],
): Swatch[] {
  if (!renderer) return []
  const defaults = renderer.defaultSymbol
    ? [{ label: renderer.defaultLabel || '<all other values>', symbol: renderer.defaultSymbol }]
    : []
  if (renderer.type === 'uniqueValue') {
    const infos = renderer.uniqueValueInfos ?? []
    return [
      ...defaults,
      ...infos.map(({ label, value, symbol }) => ({
        label: label ?? String(value),
        values: [value],
        symbol,
      })),
    ]
  }
  if (renderer.type === 'classBreaks') {
    const infos = renderer.classBreakInfos ?? []
    return [
      ...defaults,
      ...infos.map(({ label, classMaxValue, symbol }) => ({
        label: label ?? `${classMaxValue}`,
        values: [classMaxValue],
        symbol,
      })),
    ]
  }
  if (renderer.type === 'heatmap') return [{ label: renderer.label ?? '', symbol: heatSymbol(renderer) }]
  if (renderer.type === 'dotDensity')
    return (renderer.fields ?? []).map(({ name, alias, color }) => ({
      label: fields.find((field) => field.name === name)?.alias ?? alias ?? name,
      symbol: dotSymbol(renderer, color),
    }))
  return renderer.symbol ? [{ label: renderer.label ?? '', symbol: renderer.symbol }] : []
}

/** Draws a symbol on a small transparent image. Larger symbols are shrunk to fit. */
export async function drawSwatch(symbol: MapSymbol, drawingInfo: DrawingInfo, size = 20, dpi = 96) {
  const canvas = createCanvas(size, size)
  await paintSwatch(canvas.getContext('2d'), symbol, drawingInfo, size, dpi)
  return canvas
}

export async function paintSwatch(
  context: SKRSContext2D,
  symbol: MapSymbol,
  { transparency }: DrawingInfo,
  size: number,
  dpi: number,
): Promise<void> {
  context.globalAlpha *= 1 - (transparency ?? 0) / 100
  const symbols = new Symbols(context, dpi / 72)
  await symbols.prepare([symbol])
  const center = size / 2
  const inset = 2.5
  if (symbol.type === 'corvaneSLS') {
    symbols.draw(symbol, { kind: 'line', lines: [Float64Array.of(1, center, size - 1, center)] })
  } else if (symbol.type === 'corvaneSFS' || symbol.type === 'corvanePFS') {
    const [start, end] = [inset, size - inset]
    symbols.draw(symbol, {
      kind: 'polygon',
      lines: [Float64Array.of(start, start, end, start, end, end, start, end, start, start)],
    })
  } else {
    const centered = { ...symbol, xoffset: 0, yoffset: 0 }
    if (centered.type === 'corvaneTS') {
      const text = centered.text || 'Aa'
      const maxFontSize = ((size - 4) * (72 / dpi) * 1.4) / Math.max(2, text.length)
      const font = { ...centered.font, size: Math.min(11, maxFontSize) }
      symbols.drawAt({ ...centered, text, font, angle: 0, verticalAlignment: 'middle' }, center, center)
    } else symbols.drawAt(shrinkSymbol(centered, (size - 2) * (72 / dpi)), center, center)
  }
}

function shrinkSymbol(symbol: MapSymbol, maxSize: number): MapSymbol {
  if (symbol.type === 'corvaneSMS') {
    const outline = symbol.outline?.width ?? 0
    return { ...symbol, size: Math.min(symbol.size ?? defaultSizes.marker, maxSize - outline) }
  }
  if (symbol.type !== 'corvanePMS') return symbol
  const factor = Math.min(1, maxSize / Math.max(symbol.width ?? maxSize, symbol.height ?? maxSize))
  return { ...symbol, width: (symbol.width ?? maxSize) * factor, height: (symbol.height ?? maxSize) * factor }
}
