import { plain } from '../io/parameters'
import type MapSymbol from '../symbols/MapSymbol'

/** Which classes a layer's features are to be put into, and what the symbols are made of. */
export default abstract class ClassificationDefinition {
  abstract readonly declaredClass: string
  abstract readonly type: string
  /** What all symbols are like but for their colour. */
  baseSymbol: MapSymbol | null = null
  /** From which the colours come; a text means one that only the caller knows. */
  colorRamp: { toJson(): object } | string | null = null

  toJson(): Record<string, unknown> {
    const { baseSymbol, colorRamp } = this
    return {
      ...(baseSymbol && { baseSymbol: baseSymbol.toJson() }),
      ...(colorRamp && typeof colorRamp !== 'string' && { colorRamp: plain(colorRamp) }),
      type: this.type,
    }
  }
}
