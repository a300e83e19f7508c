/** SQL that wraps a shape at the date line. `half` is the distance from the center of the world to its edges. */
export default function inWorld(shape: string, half: number): string {
  const turns = `floor((ST_XMin(${shape}) + ST_XMax(${shape}) + ${2 * half}) / ${4 * half})`
  const moved = `ST_Translate(${shape}, ${-2 * half} * ${turns}, 0)`
  return `CASE WHEN greatest(ST_XMax(${shape}), -ST_XMin(${shape})) <= ${half * (1 + 1e-9)} THEN ${shape}
    ELSE ST_CollectionHomogenize(ST_WrapX(ST_WrapX(${moved}, ${half}, ${-2 * half}), ${-half}, ${2 * half})) END`
}
