import { readJson } from '../layers/parameters'
import ServiceFault from '../ServiceFault'
import type { Rule } from './functions/RasterFunction'

/** Reads a raster function from a request, which may also contain only its name. */
export default function readRule(text: string | undefined, name = 'renderingRule'): Rule | undefined {
  if (!text?.trim()) return
  return validateRule(/^\s*[{[]/.test(text) ? readJson(text, name) : { rasterFunction: text.trim() })
}

export function readRules(text: string | undefined): Rule[] {
  if (!text?.trim()) return []
  const rules = readJson<unknown>(text, 'renderingRules')
  return (Array.isArray(rules) ? rules : [rules]).flatMap((rule) => validateRule(rule) ?? [])
}

/** An empty record means no function. */
function validateRule(rule: unknown): Rule | undefined {
  if (typeof rule === 'object' && rule !== null) {
    if (!Object.keys(rule).length) return
    if (typeof (rule as Rule).rasterFunction === 'string') return rule as Rule
  }
  throw new ServiceFault(400, 'A raster function needs a name in "rasterFunction".')
}
