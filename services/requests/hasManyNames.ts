import hasMoreThan from '../hasMoreThan'

const maxNames = 100_000

/** Whether JSON text has too many different names: a new name takes twenty times as long to parse as a repeated one. */
export default function hasManyNames(json: string): boolean {
  if (!hasMoreThan(maxNames, ':', json)) return false
  const names = new Set<string>()
  let end: number
  for (let start = json.indexOf('"'); start >= 0; start = json.indexOf('"', end + 1)) {
    end = endOf(json, start)
    if (end < 0) return false
    if (isName(json, end) && names.add(json.slice(start, end)).size > maxNames) return true
  }
  return false
}

/** The position of the quotation mark that ends a string. */
function endOf(json: string, start: number): number {
  let end = start
  let slashes: number
  do {
    end = json.indexOf('"', end + 1)
    for (slashes = 0; json[end - 1 - slashes] === '\\'; ) slashes++
  } while (slashes % 2)
  return end
}

function isName(json: string, end: number): boolean {
  let next = end + 1
  while (json.charCodeAt(next) <= 32) next++
  return json[next] === ':'
}
