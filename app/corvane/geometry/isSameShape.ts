import type Geometry from './Geometry'

export default function isSameShape(a: Geometry | null | undefined, b: Geometry | null | undefined): boolean {
  return a === b || JSON.stringify(a?.toJson()) === JSON.stringify(b?.toJson())
}
