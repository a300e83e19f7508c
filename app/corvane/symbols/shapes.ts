import { isOpen as isOpenStyle, markerPath } from 'rules/drawing/forms'
import type Color from '../Color'
import type Font from './Font'
import type MapSymbol from './MapSymbol'
import type PictureFillSymbol from './PictureFillSymbol'
import type PictureMarkerSymbol from './PictureMarkerSymbol'
import type SimpleFillSymbol from './SimpleFillSymbol'
import type SimpleLineSymbol from './SimpleLineSymbol'
import type SimpleMarkerSymbol from './SimpleMarkerSymbol'
import type TextSymbol from './TextSymbol'

/** A shape around the origin, in pixels, with y pointing down. */
export type Shape =
  | { type: 'path'; path: string }
  | { type: 'circle'; cx: number; cy: number; r: number }
  | { type: 'ellipse'; cx: number; cy: number; rx: number; ry: number }
  | { type: 'image'; x: number; y: number; width: number; height: number; src: string }
  | { type: 'text'; x: number; y: number; text: string }

export interface ShapeDescriptors {
  defaultShape: Shape
  fill: Color | PictureFillSymbol | SimpleFillSymbol | null
  stroke: ReturnType<SimpleLineSymbol['getStroke']>
  font?: Font
}

const line: Shape = { type: 'path', path: 'M -15,0 L 15,0' }
const area: Shape = { type: 'path', path: 'M -10,-10 L 10,-10 L 10,10 L -10,10 Z' }

/** The shape, fill, and stroke that represent a symbol in lists. */
export function getShapeDescriptors(symbol: MapSymbol): ShapeDescriptors {
  if (isMarker(symbol)) {
    const { color, outline } = symbol
    return { defaultShape: markerShape(symbol), fill: color, stroke: outline?.getStroke() ?? null }
  }
  if (isPicture(symbol)) {
    const { url: src, width, height } = symbol
    const defaultShape: Shape = { type: 'image', x: -width / 2, y: -height / 2, width, height, src }
    return { defaultShape, fill: null, stroke: null }
  }
  if (isText(symbol)) {
    const { text, color, font } = symbol
    return { defaultShape: { type: 'text', x: 0, y: 0, text }, fill: color, stroke: null, font }
  }
  if (isFill(symbol)) return { defaultShape: area, fill: symbol, stroke: symbol.outline?.getStroke() ?? null }
  return { defaultShape: line, fill: null, stroke: (symbol as SimpleLineSymbol).getStroke() }
}

export function markerShape({ style, size, path }: SimpleMarkerSymbol): Shape {
  const pathData = style === 'path' ? path : markerPath(style, size)
  return pathData ? { type: 'path', path: pathData } : { type: 'circle', cx: 0, cy: 0, r: size / 2 }
}

export const isMarker = (symbol: MapSymbol): symbol is SimpleMarkerSymbol =>
  symbol.type === 'simplemarkersymbol'
export const isOpen = ({ style }: SimpleMarkerSymbol): boolean => isOpenStyle(style)
export const isPicture = (symbol: MapSymbol): symbol is PictureMarkerSymbol =>
  symbol.type === 'picturemarkersymbol'
export const isText = (symbol: MapSymbol): symbol is TextSymbol => symbol.type === 'textsymbol'
export const isFill = (symbol: MapSymbol): symbol is SimpleFillSymbol | PictureFillSymbol =>
  symbol.type === 'simplefillsymbol' || symbol.type === 'picturefillsymbol'
export const isLine = (symbol: MapSymbol): symbol is SimpleLineSymbol =>
  symbol.type === 'simplelinesymbol' || symbol.type === 'cartographiclinesymbol'
