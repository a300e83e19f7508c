export function median(values) {
  return values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)]
}

export function round(value) {
  return Number(value.toPrecision(3))
}
