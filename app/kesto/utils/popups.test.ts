import type CorvaneMap from 'corvane/map'
import { expect, it } from 'vitest'
import { pausePopups, resumePopups } from './popups'

function mapWith(showInfoWindowOnClick: boolean): CorvaneMap {
  const map = {
    showInfoWindowOnClick,
    setInfoWindowOnClick: (isOn: boolean) => (map.showInfoWindowOnClick = isOn),
  }
  return map as unknown as CorvaneMap
}

it('opens pop-ups again when the last tool has let go of the clicks', () => {
  const map = mapWith(true)
  const [one, other] = [{}, {}]
  pausePopups(map, one)
  pausePopups(map, other)
  pausePopups(map, one)
  resumePopups(map, one)
  expect(map.showInfoWindowOnClick).toBe(false)
  resumePopups(map, other)
  expect(map.showInfoWindowOnClick).toBe(true)
})

it('leaves pop-ups off that were off before', () => {
  const map = mapWith(false)
  pausePopups(map, map)
  resumePopups(map, map)
  expect(map.showInfoWindowOnClick).toBe(false)
})
