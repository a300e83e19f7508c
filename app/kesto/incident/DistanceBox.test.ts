import freshPage from 'kesto/testPage'
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import DistanceBox from './DistanceBox'

test.each(['{Enter}', '{Tab}'])('%s applies the typed distance, up to the maximum', async (key) => {
  const range = { minimum: 100, maximum: 3000 }
  const box = new DistanceBox({ id: 'distance', label: 'Around', unit: 'Meters', range, value: 200 })
  box.placeAt(freshPage())
  const onChange = vi.fn()
  box.on('change', () => onChange(box.value))
  const field = page.getByRole('textbox', { name: 'Around (Meters)' })
  for (const text of ['1,000', '1,5', '2x50 m', '900 ft', '5000']) {
    await userEvent.fill(field, '')
    await userEvent.type(field, text)
    await userEvent.keyboard(key)
  }
  expect(onChange.mock.calls.flat()).toEqual([1000, 100, 250, 3000])
  await expect.element(field).toHaveValue('3000')
  box.destroy()
})

test('a unit after the number has to be the configured one', async () => {
  const range = { minimum: 1, maximum: 50 }
  const options = { id: 'distance', label: 'Around', unit: 'Kilomètres', range, value: 3 }
  const box = new DistanceBox({ ...options, unitName: 'kilometers' }).placeAt(freshPage())
  const field = page.getByRole('textbox')
  const values = []
  for (const text of ['5 km', '6 mi', '7 kilomètres', '8 m']) {
    await userEvent.fill(field, '')
    await userEvent.type(field, `${text}{Enter}`)
    values.push(box.value)
  }
  for (const pasted of ['4 km', '9 km']) await userEvent.fill(field, pasted)
  await userEvent.keyboard('{Enter}')
  expect([...values, box.value]).toEqual([5, 5, 7, 7, 9])
  box.destroy()
})
