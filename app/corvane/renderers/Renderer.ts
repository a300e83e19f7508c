import { variablesIn, visualsOf } from 'rules/drawing/variables'
import type Color from '../Color'
import type Graphic from '../graphic'
import type MapSymbol from '../symbols/MapSymbol'
import type { SymbolJSON } from '../symbols/MapSymbol'
import {
  colorFor,
  colorMath,
  dependsOnScale,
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

/** Values are rounded to steps that are too small to see, so that many features can share a drawing. */
const stepsPerUnit = { size: 4, outlineWidth: 4, opacity: 100, rotation: 1 }
const roundedVisuals = Object.keys(stepsPerUnit) as (keyof typeof stepsPerUnit)[]

/** Determines each feature's symbol from its attributes. */
export default abstract class Renderer {
  abstract readonly declaredClass: string
  abstract readonly type: RendererType
  visualVariables: VisualVariable[] | null = null
  /** Notes by the tool that created the renderer, for itself and for legends. */
  authoringInfo?: Record<string, unknown>

  abstract getSymbol(graphic: WithAttributes): MapSymbol | null
  abstract toJson(): RendererJSON

  /** Whether it draws an image of many features, such as a heat map, or many marks for each feature. */
  get drawsImage(): boolean {
    return false
  }

  /** Whether the drawing depends on the features' values in ways that print services don't know. */
  get isDataDriven(): boolean {
    const { attributeField } = this as { attributeField?: unknown }
    return this.hasVisualVariables() || this.type === 'temporal' || typeof attributeField === 'function'
  }

  /** The renderer that draws a feature. This is the renderer itself, unless it consists of others. */
  rendererFor(_graphic: WithAttributes): Renderer | null {
    return this
  }

  /** The fields that it uses, or an expression that takes the place of one. */
  get usedFields(): unknown[] {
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

  /** The color of a feature or a value, according to the renderer's own variable or a given one. */
  getColor(source: WithAttributes | number, options: { colorInfo?: VisualVariable } = {}): Color | null {
    return this.#compute('colorInfo', source, options.colorInfo, colorFor)
  }

  getOpacity(source: WithAttributes | number, options: { opacityInfo?: VisualVariable } = {}): number | null {
    return this.#compute('opacityInfo', source, options.opacityInfo, opacityFor)
  }

  getSize(
    source: WithAttributes | number,
    { sizeInfo, scale = 0 }: { sizeInfo?: VisualVariable; scale?: number } = {},
  ): number | null {
    return this.#compute('sizeInfo', source, sizeInfo, (variable, value) => sizeFor(variable, value, scale))
  }

  /** Whether sizes depend on the scale. */
  get isScaleDependent(): boolean {
    return !!this.visualVariables?.some(dependsOnScale)
  }

  /** How a feature looks according to the visual variables; null if there are none. */
  getVisuals({ attributes }: WithAttributes, scale: number): Visuals | null {
    if (!this.visualVariables?.length) return null
    const visuals = visualsOf(this.visualVariables, { attributes }, viewAt(scale), colorMath)
    for (const name of roundedVisuals)
      if (visuals[name] != null)
        visuals[name] = Math.round(visuals[name] * stepsPerUnit[name]) / stepsPerUnit[name]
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

  #compute<T>(
    type: VariableKind,
    source: WithAttributes | number,
    override: VisualVariable | undefined,
    calculate: (variable: VisualVariable, value: number) => T | null,
  ): T | null {
    const variable = override ?? this.getVisualVariablesForType(type, false)[0]
    const value =
      variable && typeof source !== 'number' ? valueFor(variable, source.attributes) : (source as number)
    return variable && value != null ? calculate(variable, value) : null
  }
}

export { valueIn } from 'rules/drawing/attributes'

export function symbolJson(symbol: MapSymbol | null | undefined): SymbolJSON | null {
  return symbol?.toJson() ?? null
}
