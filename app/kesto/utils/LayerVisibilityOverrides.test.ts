import { expect, it } from 'vitest'
import type LayerInfo from '../LayerInfos/LayerInfo'
import LayerVisibilityOverrides from './LayerVisibilityOverrides'

function makeLayer(isVisible: boolean): LayerInfo {
  const info = {
    isVisible: () => isVisible,
    setTopLayerVisible: (visible: boolean) => {
      isVisible = visible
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
    const roads = makeLayer(true)
    const tools = [new LayerVisibilityOverrides(), new LayerVisibilityOverrides()]
    for (const tool of tools) tool.set(roads, false)
    tools[order[0]!]!.restore()
    expect([roads.isVisible(), LayerVisibilityOverrides.isVisibleWithoutTools(roads)]).toEqual([false, true])
    tools[order[1]!]!.restore()
    expect([roads.isVisible(), LayerVisibilityOverrides.isVisibleWithoutTools(roads)]).toEqual([true, true])
  },
)

it("a user's change to a layer stays if no tool has changed the layer", () => {
  const roads = makeLayer(true)
  const tool = new LayerVisibilityOverrides()
  tool.set(roads, true)
  roads.setTopLayerVisible(false)
  expect(LayerVisibilityOverrides.isVisibleWithoutTools(roads)).toBe(false)
  tool.restore()
  expect(roads.isVisible()).toBe(false)
})

it('a layer counts as shown if only a tool hides its group', () => {
  const group = makeLayer(true)
  const [roads, paths] = [true, false].map((isVisible) =>
    Object.assign(makeLayer(isVisible), { parentLayerInfo: group }),
  ) as [LayerInfo, LayerInfo]
  const tool = new LayerVisibilityOverrides()
  tool.set(group, false)
  expect([roads, paths].map(LayerVisibilityOverrides.isShownWithoutTools)).toEqual([true, false])
  tool.restore()
})
