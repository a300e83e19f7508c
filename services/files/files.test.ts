import { XMLParser } from 'fast-xml-parser'
import { expect, inject, test } from 'vitest'

const services = inject('services')

test.each(['nationalParks.kml', 'sights.kml', 'events.xml'])(
  '%s is valid, and the files that it refers to exist',
  async (name) => {
    const text = await (await fetch(`${services}/files/${name}`)).text()
    expect(() => new XMLParser().parse(text, true)).not.toThrow()
    for (const [, path] of text.matchAll(/<href>(\/[^<]+)</g)) {
      expect((await fetch(services + path)).status, path).toBe(200)
    }
  },
)
