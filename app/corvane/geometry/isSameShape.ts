import type Geometry from './Geometry'

export default function isSameShape(
  one: Geometry | null | undefined,
  other: Geometry | null | undefined,
): boolean {
  return one === other || JSON.stringify(one?.toJson()) === JSON.stringify(other?.toJson())
}
