import { fill, line, marker, simple } from '../catalog/symbols'
import type { Renderer } from './drawing/types'

const orange = [214, 89, 18, 255] as [number, number, number, number]

/** Default renderers for features without a symbol. */
const defaultRenderers: Record<string, Renderer> = {
  corvaneGeometryPoint: simple(marker(orange, 8)) as Renderer,
  corvaneGeometryMultipoint: simple(marker(orange, 8)) as Renderer,
  corvaneGeometryPolyline: simple(line(orange, 2)) as Renderer,
  corvaneGeometryPolygon: simple(fill([214, 89, 18, 90], [120, 60, 10, 255], 1)) as Renderer,
}
export default defaultRenderers
