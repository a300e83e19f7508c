import { createCanvas, loadImage } from '@napi-rs/canvas'
import { expect, inject, test } from 'vitest'

const service = `${inject('services')}/server/rest/services/Population/ImageServer`
// biome-ignore lint/suspicious/noExplicitAny: answers of several kinds.
async function ask(path: string, parameters: Record<string, string>): Promise<any> {
  return (await fetch(`${service}${path}?${new URLSearchParams({ f: 'json', ...parameters })}`)).json()
}

async function pixels(address: string) {
  const image = await loadImage(Buffer.from(await (await fetch(address)).arrayBuffer()))
  const context = createCanvas(image.width, image.height).getContext('2d')
  context.drawImage(image, 0, 0)
  return (x: number, y: number) => [...context.getImageData(x, y, 1, 1).data]
}

test('the same people live in the picture and at the place, in both reference systems', async () => {
  // Paris in the middle, and nobody on the sea.
  for (const [bbox, bboxSR] of [
    ['-7.65,43.85,12.35,53.85', '4326'],
    ['-851594,5450000,1374796,7064000', '102100'],
  ]) {
    const size = '400,290'
    const { href } = await ask('/exportImage', { bbox, bboxSR, size, format: 'jpgpng' })
    const at = await pixels(href)
    expect(at(200, 145)[3]).toBeGreaterThan(200)
    expect(at(5, 200)[3]).toBe(0)
  }
  const value = async (geometry: string, sr?: string) =>
    Number(
      (await ask('/identify', { geometry, geometryType: 'corvaneGeometryPoint', ...(sr && { sr }) })).value,
    )
  const paris = await value('2.35,48.85')
  expect(paris).toBeGreaterThan(1500)
  expect(await value('{"x":261600.8,"y":6249447.6,"spatialReference":{"wkid":102100}}')).toBeCloseTo(paris, 0)
  expect(await value('-30,45')).toBe(0)
})

test('says what it can not do', async () => {
  const { error } = await ask('/exportImage', { bbox: '0,0,1,1', bboxSR: '2154' })
  expect(error).toMatchObject({ code: 400 })
  expect(await ask('/identify', { geometry: 'there' })).toMatchObject({ error: { code: 400 } })
})
