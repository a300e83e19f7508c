import has from '../../has'
import SimpleLineSymbol from '../../symbols/SimpleLineSymbol'
import SimpleMarkerSymbol, { type MarkerStyle } from '../../symbols/SimpleMarkerSymbol'
import type { EditOptions } from './types'

/** The toolbar's default options. On mobile devices, the handles are larger. */
export default function defaults(): EditOptions {
  const isMobile = has('corvane-mobile')
  const createHandleSymbol = (style: MarkerStyle, size: number, color: number[]) =>
    new SimpleMarkerSymbol(style, size, new SimpleLineSymbol('solid', [0, 0, 0, 0.5], 1), color)
  return {
    vertexSymbol: createHandleSymbol('circle', isMobile ? 20 : 12, [128, 128, 128]),
    ghostVertexSymbol: createHandleSymbol('circle', isMobile ? 18 : 10, [255, 255, 255, 0.75]),
    ghostLineSymbol: new SimpleLineSymbol('dot', [128, 128, 128], 2),
    allowAddVertices: true,
    allowDeleteVertices: true,
    rotateHandleOffset: isMobile ? 24 : 16,
    boxLineSymbol: new SimpleLineSymbol('dash', [64, 64, 64], 1),
    boxHandleSymbol: createHandleSymbol('square', isMobile ? 16 : 9, [255, 255, 255, 0.75]),
    textAnchorSymbol: new SimpleMarkerSymbol('circle', 10, null, [255, 0, 0]),
    uniformScaling: false,
    textSymbolEditor: null,
    textSymbolEditorHolder: null,
  }
}
