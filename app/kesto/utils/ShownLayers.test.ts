import { expect, it } from 'vitest'
import type LayerInfo from '../LayerInfos/LayerInfo'
import ShownLayers from './ShownLayers'

function layer(isVisible: boolean): LayerInfo {
  const info = {
    isVisible: () => isVisible,
    setTopLayerVisible: (wanted: boolean) => {
      isVisible = wanted
    },
  }
  return info as LayerInfo
}

it.each([
  ['first', [0, 1]],
  ['last', [1, 0]],
])(
  'a layer stays hidden when the %s of two tools closes, and returns to its original state after both',
  (_, order) => {
    const roads = layer(true)
    const tools = [new ShownLayers(), new ShownLayers()]
    for (const tool of tools) tool.set(roads, false)
    tools[order[0]!]!.restore()
    expect([roads.isVisible(), ShownLayers.isVisibleWithout(roads)]).toEqual([false, true])
    tools[order[1]!]!.restore()
    expect([roads.isVisible(), ShownLayers.isVisibleWithout(roads)]).toEqual([true, true])
  },
)

it("a user's change to a layer stays if no tool has changed the layer", () => {
  const roads = layer(true)
  const tool = new ShownLayers()
  tool.set(roads, true)
  roads.setTopLayerVisible(false)
  expect(ShownLayers.isVisibleWithout(roads)).toBe(false)
  tool.restore()
  expect(roads.isVisible()).toBe(false)
})

it('a layer counts as shown if only a tool hides its group', () => {
  const group = layer(true)
  const [roads, paths] = [true, false].map((isVisible) =>
    Object.assign(layer(isVisible), { parentLayerInfo: group }),
  ) as [LayerInfo, LayerInfo]
  const tool = new ShownLayers()
  tool.set(group, false)
  expect([roads, paths].map(ShownLayers.isShownWithout)).toEqual([true, false])
  tool.restore()
})
