import { fromJson } from 'corvane/symbols/jsonUtils'
import SimpleFillSymbol from 'corvane/symbols/SimpleFillSymbol'
import SimpleLineSymbol from 'corvane/symbols/SimpleLineSymbol'
import symbols from './symbol.json'

/** Symbols for results without configured ones. */
export default {
  pointSymbol: fromJson(symbols.pointSymbol)!,
  lineSymbol: new SimpleLineSymbol({
    type: 'corvaneSLS',
    style: 'corvaneSLSSolid',
    color: [0, 69, 117, 255],
    width: 2,
  }),
  polygonSymbol: new SimpleFillSymbol({
    type: 'corvaneSFS',
    style: 'corvaneSFSSolid',
    color: [0, 100, 255, 153],
    outline: { type: 'corvaneSLS', style: 'corvaneSLSSolid', color: [110, 110, 110, 255], width: 1 },
  }),
}
