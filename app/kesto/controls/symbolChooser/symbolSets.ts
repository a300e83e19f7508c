import request from 'corvane/request'
import { fromJson } from 'corvane/symbols/jsonUtils'
import type MapSymbol from 'corvane/symbols/MapSymbol'
import type { SymbolJSON } from 'corvane/symbols/MapSymbol'
import { toUrl } from '../../utils/manifest'

/** A symbol in a set, with its name, such as "Cross". */
export interface SetEntry {
  json: SymbolJSON & { name?: string }
  symbol: MapSymbol
}

/** The sets of point symbols have numbers. Lines and areas have one set each. */
export type SetName = number | 'line' | 'fill'

export const pointSets = [0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10] as const

/** Leaves out entries of an unknown type. */
export async function readSet(name: SetName): Promise<SetEntry[]> {
  const entries = await request<SetEntry['json'][]>({
    url: toUrl(`kesto/controls/SymbolsInfo/${name}.json`),
  })
  return entries.flatMap((json) => {
    const symbol = fromJson(json)
    return symbol ? [{ json, symbol }] : []
  })
}
