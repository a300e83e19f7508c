import type { LabelClass } from 'rules/labels/readLabel'
import type { SymbolJSON } from '../../symbols/MapSymbol'

export default interface LabelClassJSON extends LabelClass {
  labelPlacement?: string
  symbol?: SymbolJSON | null
  minScale?: number
  maxScale?: number
}
