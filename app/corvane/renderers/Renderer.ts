import { variablesIn, visualsOf } from 'rules/drawing/variables'
import type Color from '../Color'
import type Graphic from '../graphic'
import type MapSymbol from '../symbols/MapSymbol'
import type { SymbolJSON } from '../symbols/MapSymbol'
import {
  colorFor,
  colours,
  isByScale,
  opacityFor,
  sizeFor,
  type VariableKind,
  type Visuals,
  type VisualVariable,
  valueFor,
  variableFromJson,
  variableToJson,
  viewAt,
} from './visualVariables'

export interface RendererJSON {
  type: string
  visualVariables?: Record<string, unknown>[]
  authoringInfo?: Record<string, unknown>
  rotationType?: string
  rotationExpression?: string
  [key: string]: unknown
}

export type WithAttributes = Pick<Graphic, 'attributes'>

type RendererType =
  | ('simple' | 'uniqueValue' | 'classBreaks')
  | ('heatmap' | 'dotDensity' | 'temporal' | 'scaleDependent' | 'vectorField')

/** Steps too small to see let many features share a drawing. */
const steps = { size: 4, outlineWidth: 4, opacity: 100, rotation: 1 }
const numbers = Object.keys(steps) as (keyof typeof steps)[]

/** Gives every feature its symbol, by its values. */
export default abstract class Renderer {
  abstract readonly declaredClass: string
  abstract readonly type: RendererType
  visualVariables: VisualVariable[] | null = null
  /** What the tool that made the renderer noted for itself and for legends. */
  authoringInfo?: Record<string, unknown>

  abstract getSymbol(graphic: WithAttributes): MapSymbol | null
  abstract toJson(): RendererJSON

  /** Whether what is drawn is a picture of many features, or of many marks for each. */
  get isPicture(): boolean {
    return false
  }

  /** Whether the features' own values say how they are drawn, in ways that print services don't know. */
  get isByValues(): boolean {
    const { attributeField } = this as { attributeField?: unknown }
    return this.hasVisualVariables() || this.type === 'temporal' || typeof attributeField === 'function'
  }

  /** Who says how a feature is drawn: itself, unless it is made of others. */
  partFor(_graphic: WithAttributes): Renderer | null {
    return this
  }

  /** The fields that it looks at; where an expression stands for one, that. */
  get fieldsRead(): unknown[] {
    return (this.visualVariables ?? []).flatMap(({ field, normalizationField }) => [
      field,
      normalizationField,
    ])
  }

  getVisualVariablesForType(type: VariableKind, target?: string | false): VisualVariable[] {
    return (this.visualVariables ?? []).filter(
      (variable) => variable.type === type && (target == null || (variable.target ?? false) === target),
    )
  }

  /** With `target` false, only variables of the symbol itself count, not those of its outline. */
  hasVisualVariables(type?: VariableKind, target?: string | false): boolean {
    return type ? this.getVisualVariablesForType(type, target).length > 0 : !!this.visualVariables?.length
  }

  /** A feature's colour, or that of a value, by the renderer's own or a given variable. */
  getColor(of: WithAttributes | number, options: { colorInfo?: VisualVariable } = {}): Color | null {
    return this.#read('colorInfo', of, options.colorInfo, colorFor)
  }

  getOpacity(of: WithAttributes | number, options: { opacityInfo?: VisualVariable } = {}): number | null {
    return this.#read('opacityInfo', of, options.opacityInfo, opacityFor)
  }

  getSize(
    of: WithAttributes | number,
    { sizeInfo, scale = 0 }: { sizeInfo?: VisualVariable; scale?: number } = {},
  ): number | null {
    return this.#read('sizeInfo', of, sizeInfo, (variable, value) => sizeFor(variable, value, scale))
  }

  /** Whether another scale gives other sizes. */
  get isByScale(): boolean {
    return !!this.visualVariables?.some(isByScale)
  }

  /** What the variables say of a feature, none when they say nothing. */
  getVisuals({ attributes }: WithAttributes, scale: number): Visuals | null {
    if (!this.visualVariables?.length) return null
    const visuals = visualsOf(this.visualVariables, { attributes }, viewAt(scale), colours)
    for (const name of numbers)
      if (visuals[name] != null) visuals[name] = Math.round(visuals[name] * steps[name]) / steps[name]
    return visuals
  }

  protected readCommon(json: RendererJSON): void {
    const variables = variablesIn(json).map(variableFromJson)
    this.visualVariables = variables.length ? variables : null
    if (json.authoringInfo) this.authoringInfo = json.authoringInfo
  }

  protected commonJson() {
    const { visualVariables, authoringInfo } = this
    return {
      ...(visualVariables && { visualVariables: visualVariables.map(variableToJson) }),
      ...(authoringInfo && { authoringInfo }),
    }
  }

  #read<T>(
    type: VariableKind,
    of: WithAttributes | number,
    given: VisualVariable | undefined,
    read: (variable: VisualVariable, value: number) => T | null,
  ): T | null {
    const variable = given ?? this.getVisualVariablesForType(type, false)[0]
    const value = variable && typeof of !== 'number' ? valueFor(variable, of.attributes) : (of as number)
    return variable && value != null ? read(variable, value) : null
  }
}

export { valueIn } from 'rules/drawing/attributes'

export function symbolJson(symbol: MapSymbol | null | undefined): SymbolJSON | null {
  return symbol?.toJson() ?? null
}
