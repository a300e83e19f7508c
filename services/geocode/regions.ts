import { readFileSync } from 'node:fs'

/** The names of regions by country and by the code that the towns have for them. */
const regions: Record<string, Record<string, string>> = JSON.parse(
  readFileSync(new URL('./generated/regions.json', import.meta.url), 'utf8'),
)
export default regions
