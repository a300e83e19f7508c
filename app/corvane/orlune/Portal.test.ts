import { expect, it } from 'vitest'
import { PortalListing, PortalResult } from './Portal'

it('lets an answer be used as a list before it has come', async () => {
  const answer = Promise.resolve({ results: [1, 2, 3, 4], total: 40 })
  const list = PortalResult(answer)
  expect(await list.total).toBe(40)
  const even = list.filter((n) => n % 2 === 0)
  expect(await even.total).toBe(2)
  expect(await even.map((n) => n * 10)).toEqual([20, 40])
  expect(await list.some((n) => n > 3)).toBe(true)
  expect('total' in answer).toBe(false)
  expect(PortalResult(null)).toBeNull()
})

it('gives an offer whole addresses, and what it leaves out its usual value', () => {
  const json = { itemId: 'a1', thumbnail: 'small.png', listingProperties: { listingAccess: 'public' } }
  const listing = new PortalListing(json, 'https://portal.example/sharing/rest/')
  const url = 'https://portal.example/sharing/rest/content/listings/a1'
  expect(listing).toMatchObject({
    id: 'a1',
    url,
    commentsUrl: `${url}/comments`,
    thumbnail: `${url}/info/small.png`,
    banner: '',
    created: null,
    numRatings: 0,
    listingProperties: { priceDesc: '', creditsPerTransaction: 0, listingAccess: 'public' },
  })
})
