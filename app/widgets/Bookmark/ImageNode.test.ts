import { expect, test } from 'vitest'
import ImageNode from './ImageNode'

const fallbackImg = 'data:image/gif;base64,R0lGODlhAQABAAAAACH5BAEKAAEALAAAAAABAAEAAAICTAEAOw=='

test.each([undefined, 'data:image/png,broken'])('a default image is shown instead of %s', async (img) => {
  const node = new ImageNode({ img, fallbackImg, label: 'Lake' })
  await expect.poll(() => node.domNode.querySelector('img')!.src).toBe(fallbackImg)
  node.destroy()
})
