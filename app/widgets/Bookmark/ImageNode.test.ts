import { expect, test } from 'vitest'
import ImageNode from './ImageNode'

const standIn = 'data:image/gif;base64,R0lGODlhAQABAAAAACH5BAEKAAEALAAAAAABAAEAAAICTAEAOw=='

test.each([undefined, 'data:image/png,broken'])('a default image is shown instead of %s', async (img) => {
  const node = new ImageNode({ img, standIn, label: 'Lake' })
  await expect.poll(() => node.domNode.querySelector('img')!.src).toBe(standIn)
  node.destroy()
})
