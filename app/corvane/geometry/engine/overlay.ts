import PrecisionModel from 'jsts/org/locationtech/jts/geom/PrecisionModel.js'
import OverlayOp from 'jsts/org/locationtech/jts/operation/overlay/OverlayOp.js'
import SnapIfNeededOverlayOp from 'jsts/org/locationtech/jts/operation/overlay/snap/SnapIfNeededOverlayOp.js'
import UnaryUnionOp from 'jsts/org/locationtech/jts/operation/union/UnaryUnionOp.js'
import GeometryPrecisionReducer from 'jsts/org/locationtech/jts/precision/GeometryPrecisionReducer.js'
import { factory, type Shape } from './shapes'

/** The union, intersection, or difference of two shapes. `operation` is one of `OverlayOp`. */
export function overlay(a: Shape, b: Shape, operation: number): Shape {
  if (a.isEmpty() || b.isEmpty()) return overlayEmpty(a, b, operation)
  try {
    return SnapIfNeededOverlayOp.overlayOp(a, b, operation)
  } catch {
    // Sides that are nearly equal can make this fail. On a slightly coarser grid, they become equal.
    const [first, second] = [reducePrecision(a), reducePrecision(b)]
    return SnapIfNeededOverlayOp.overlayOp(first, second, operation)
  }
}

export function unionShapes(shapes: Shape[]): Shape {
  const nonEmpty = shapes.filter((shape) => !shape.isEmpty())
  if (nonEmpty.length < 2) return nonEmpty[0] ?? factory.createGeometryCollection([])
  try {
    return UnaryUnionOp.union(factory.createGeometryCollection(nonEmpty))
  } catch {
    return nonEmpty.reduce((sum, shape) => overlay(sum, shape, OverlayOp.UNION))
  }
}

function overlayEmpty(a: Shape, b: Shape, operation: number): Shape {
  if (operation === OverlayOp.INTERSECTION) return factory.createGeometryCollection([])
  if (operation === OverlayOp.DIFFERENCE) return a
  return a.isEmpty() ? b : a
}

function reducePrecision(shape: Shape): Shape {
  const size = Math.max(1e-9, ...shape.getCoordinates().map(({ x, y }) => Math.max(Math.abs(x), Math.abs(y))))
  const digits = 11 - Math.ceil(Math.log10(size))
  return GeometryPrecisionReducer.reduce(shape, new PrecisionModel(10 ** digits))
}
