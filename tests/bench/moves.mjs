/**
 * Measures how smoothly the map of `crowds.html` is dragged and zoomed with the wheel: frames per second and the
 * longest frame, until a second after the move, and the milliseconds from its end until everything is drawn.
 */
export default async function measureMoves(browser, url) {
  const page = await browser.newPage({ viewport: { width: 1280, height: 800 } })
  await page.goto(url)
  await page.waitForFunction(() => window.crowd?.isReady, null, { timeout: 300_000 })
  await page.mouse.move(640, 400)
  const results = {}
  for (const [name, move] of Object.entries({ drag, zoomIn: wheel(-120), zoomOut: wheel(120) }))
    results[name] = await measure(page, () => move(page))
  await page.close()
  return results
}

async function drag(page) {
  await page.mouse.down()
  const end = Date.now() + 2000
  for (let step = 0; Date.now() < end; step++) {
    await page.mouse.move(640 + 300 * Math.sin(step / 40), 400 + 200 * Math.sin(step / 25))
    await page.waitForTimeout(8)
  }
  await page.mouse.up()
}

function wheel(deltaY) {
  return async (page) => {
    for (let notch = 0; notch < 3; notch++) {
      await page.mouse.wheel(0, deltaY)
      await page.waitForTimeout(250)
    }
  }
}

async function measure(page, move) {
  await page.evaluate(() => {
    const { map } = window.crowd
    const state = { frames: [], isCounting: true, endedAt: 0, drawnAt: 0 }
    const count = (now) => {
      state.frames.push(now)
      if (state.isCounting) requestAnimationFrame(count)
    }
    requestAnimationFrame(count)
    map.on('extent-change', () => (state.endedAt = performance.now()))
    map.engineMap.on('rendercomplete', () => {
      if (state.drawnAt < state.endedAt) state.drawnAt = performance.now()
    })
    window.crowd.moved = state
  })
  await move()
  await page.waitForFunction(() => window.crowd.moved.drawnAt > window.crowd.moved.endedAt)
  await page.waitForTimeout(1000)
  return page.evaluate(() => {
    const { moved } = window.crowd
    moved.isCounting = false
    const { frames, endedAt, drawnAt } = moved
    const gaps = frames.slice(1).map((now, i) => now - frames[i])
    return {
      frames: Math.round((gaps.length * 1000) / (frames.at(-1) - frames[0])),
      longest: Math.round(Math.max(...gaps)),
      drawnAfter: Math.round(drawnAt - endedAt),
    }
  })
}
