import ServiceFault from '../../ServiceFault'
import type { Template } from '../Raster'
import type { RasterFunction, Rule, Stage } from './RasterFunction'
import Settlement from './settlement'
import * as surface from './surface'
import * as values from './values'

const functions: Record<string, RasterFunction> = { ...values, ...surface, Settlement }
const byName = new Map(Object.entries(functions).map(([name, apply]) => [name.toLowerCase(), apply]))

/** Deeper nesting can't be intended. */
const maxDepth = 20

/** Applies a raster function to values, after the functions that are nested in it. */
export default function applyRule(input: Stage, rule: Rule, templates: Template[] = [], depth = 0): Stage {
  const name = typeof rule?.rasterFunction === 'string' ? rule.rasterFunction : ''
  if (depth > maxDepth) throw new ServiceFault(400, 'The raster function has too many nested functions.')
  const { Raster, DEM, ...args } = rule.rasterFunctionArguments ?? {}
  const nestedRule = [Raster, DEM].find(isRule)
  const source = nestedRule ? applyRule(input, nestedRule, templates, depth + 1) : input
  const template = templates.find((entry) => entry.name.toLowerCase() === name.toLowerCase())
  if (template) return applyRule(source, template.rule, [], depth + 1)
  const apply = byName.get(name.toLowerCase())
  if (!apply) throw new ServiceFault(400, `There is no raster function "${name}".`)
  return apply(source, args)
}

function isRule(value: unknown): value is Rule {
  return typeof value === 'object' && value !== null && 'rasterFunction' in value
}
