import { type Canvas, createCanvas } from '@napi-rs/canvas'

/** A white tree. The KML files set its color. */
export function drawPark(): Canvas {
  const canvas = createCanvas(32, 32)
  const context = canvas.getContext('2d')
  context.fillStyle = 'white'
  context.beginPath()
  context.moveTo(16, 3)
  context.lineTo(26, 20)
  context.lineTo(19, 20)
  context.lineTo(19, 28)
  context.lineTo(13, 28)
  context.lineTo(13, 20)
  context.lineTo(6, 20)
  context.closePath()
  context.fill()
  return canvas
}

/** Showers as on a radar image, always the same ones. */
export function drawRain(): Canvas {
  const canvas = createCanvas(500, 300)
  const context = canvas.getContext('2d')
  const colors = [
    'rgba(70,130,220,0)',
    'rgba(70,130,220,0.55)',
    'rgba(60,190,110,0.75)',
    'rgba(245,205,60,0.9)',
  ]
  for (let shower = 0; shower < 26; shower++) {
    const x = 60 + ((shower * 137) % 380)
    const y = 50 + ((shower * 89) % 200)
    const size = 22 + ((shower * 31) % 44)
    const strength = 2 + (shower % 3)
    const gradient = context.createRadialGradient(x, y, 0, x, y, size)
    for (let step = 0; step < strength; step++) gradient.addColorStop(1 - step / strength, colors[step])
    context.fillStyle = gradient
    context.beginPath()
    context.arc(x, y, size, 0, 2 * Math.PI)
    context.fill()
  }
  return canvas
}
