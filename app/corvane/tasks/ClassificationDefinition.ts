import { toPlainJson } from '../io/parameters'
import type MapSymbol from '../symbols/MapSymbol'

/** Defines how a layer's features are classified, and which symbols the classes get. */
export default abstract class ClassificationDefinition {
  abstract readonly declaredClass: string
  abstract readonly type: string
  /** The symbol of all classes, except for its color. */
  baseSymbol: MapSymbol | null = null
  /** The ramp that the colors come from. A string is a name that only the caller knows, so it isn't sent. */
  colorRamp: { toJson(): object } | string | null = null

  toJson(): Record<string, unknown> {
    const { baseSymbol, colorRamp } = this
    return {
      ...(baseSymbol && { baseSymbol: baseSymbol.toJson() }),
      ...(colorRamp && typeof colorRamp !== 'string' && { colorRamp: toPlainJson(colorRamp) }),
      type: this.type,
    }
  }
}
