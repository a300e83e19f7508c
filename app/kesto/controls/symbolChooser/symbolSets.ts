import request from 'corvane/request'
import { fromJson } from 'corvane/symbols/jsonUtils'
import type MapSymbol from 'corvane/symbols/MapSymbol'
import type { SymbolJSON } from 'corvane/symbols/MapSymbol'
import { toUrl } from '../../utils/manifest'

/** What a set offers: a symbol with its name, "Cross". */
export interface SetEntry {
  json: SymbolJSON & { name?: string }
  symbol: MapSymbol
}

/** The point sets have numbers; lines and areas have a set of their own. */
export type SetName = number | 'line' | 'fill'

export const pointSets = [0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10] as const

/** An entry of a kind that isn't known is passed over. */
export async function readSet(name: SetName): Promise<SetEntry[]> {
  const entries = await request<SetEntry['json'][]>({
    url: toUrl(`kesto/controls/SymbolsInfo/${name}.json`),
  })
  return entries.flatMap((json) => {
    const symbol = fromJson(json)
    return symbol ? [{ json, symbol }] : []
  })
}
