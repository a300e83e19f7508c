import { readFileSync } from 'node:fs'

/** Names of regions, by country and by the region's code in the data about towns. */
const regions: Record<string, Record<string, string>> = JSON.parse(
  readFileSync(new URL('./generated/regions.json', import.meta.url), 'utf8'),
)
export default regions
