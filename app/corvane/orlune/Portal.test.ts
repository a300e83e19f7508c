import { expect, it } from 'vitest'
import { PortalResult } from './Portal'

it('a response can be used like a list before it has arrived', async () => {
  const response = Promise.resolve({ results: [1, 2, 3, 4], total: 40 })
  const list = PortalResult(response)
  expect(await list.total).toBe(40)
  const even = list.filter((n) => n % 2 === 0)
  expect(await even.total).toBe(2)
  expect(await even.map((n) => n * 10)).toEqual([20, 40])
  expect(await list.some((n) => n > 3)).toBe(true)
  expect('total' in response).toBe(false)
  expect(PortalResult(null)).toBeNull()
})
