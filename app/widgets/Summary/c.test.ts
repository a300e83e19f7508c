import freshPage from 'kesto/testPage'
import make from 'toolkit/make'
import { expect, it, vi } from 'vitest'
import OdometerCounter, { type OdometerCounterOptions } from './c'

const images = '/widgets/Summary/images/'
const defaults = {
  characterSet: '0123456789.,- ',
  charsImageUrl: `${images}c.png`,
  markerImageUrl: `${images}m.png`,
  imageDensity: 2,
}
const { Upwards, Downwards, Mixed } = OdometerCounter.ScrollDirection

async function open(options: OdometerCounterOptions) {
  const wrapper = make('div', '', { id: 'counter' })
  freshPage().append(wrapper)
  const onLoad = vi.fn()
  const counter = new OdometerCounter(wrapper, { ...defaults, ...options, onLoad })
  await vi.waitUntil(() => onLoad.mock.calls.length)
  const cells = [...wrapper.querySelectorAll<HTMLElement>('.counter_character')]
  /** The characters that the wheels stop at. */
  const text = () =>
    cells.map(({ style }) => {
      const offset = Number.parseFloat(style.backgroundPosition.split(' ')[1]!)
      return counter.characterSet[(counter.offsetHeight - offset) / counter.digitHeight]
    })
  return { wrapper, counter, cells, text }
}

it('shows the last characters of a value, and spaces for characters that aren’t in its set', async () => {
  const { wrapper, counter, cells, text } = await open({ digitsNumber: 7, value: '1,234' })
  expect(text().join('')).toBe('  1,234')
  expect(wrapper.ariaLabel).toBe('1,234')
  expect(cells.map(({ id }) => id).slice(0, 2)).toEqual(['counter_0', 'counter_1'])
  expect(wrapper.offsetWidth).toBe(7 * 12)
  counter.setValue('12x4.567,89')
  expect(text().join('')).toBe('.567,89')
  counter.setValue('1\u00a0x')
  expect(text().join('')).toBe('    1  ')
})

it.each([
  [Upwards, '9', '0', 1],
  [Upwards, '0', '9', 9],
  [Downwards, '0', '9', -1],
  [Mixed, '9', '0', 1],
  [Mixed, '0', '9', -1],
])('rolls in direction %i from %s to %s by %i characters', async (direction, from, to, step) => {
  const { counter, cells } = await open({
    characterSet: '0123456789',
    digitsNumber: 1,
    direction,
    value: from,
  })
  const [cell] = cells as [HTMLElement]
  expect(cell.className).toContain('counter_character_left')
  for (const roll of cell.getAnimations()) roll.finish()
  counter.setValue(to, 500)
  const [roll] = cell.getAnimations() as [Animation]
  expect(roll.effect!.getTiming().duration).toBe(500)
  const [start, end] = (roll.effect as KeyframeEffect).getKeyframes().map((frame) =>
    Number.parseFloat(
      String(frame['backgroundPositionY'] ?? frame['backgroundPosition'])
        .split(' ')
        .at(-1)!,
    ),
  )
  expect((start! - end!) / counter.digitHeight).toBeCloseTo(step)
})

it('starts rolling from its current position, and stays empty without its images', async () => {
  const { counter, cells } = await open({ digitsNumber: 1, value: '0', direction: Upwards })
  const [cell] = cells as [HTMLElement]
  const offset = () => Number.parseFloat(getComputedStyle(cell).backgroundPositionY)
  counter.setValue('8', 1000)
  const [roll] = cell.getAnimations() as [Animation]
  roll.pause()
  roll.currentTime = 500
  const halfwayOffset = offset()
  counter.setValue('9')
  cell.getAnimations()[0]!.pause()
  expect(offset()).toBeCloseTo(halfwayOffset, 0)

  const wrapper = make('div')
  const onValueChanged = vi.fn()
  const broken = new OdometerCounter(wrapper, { ...defaults, markerImageUrl: '/nowhere.png', onValueChanged })
  broken.setValue('5')
  expect([wrapper.ariaLabel, wrapper.childElementCount, onValueChanged.mock.calls.length]).toEqual([
    '5',
    0,
    1,
  ])
})
