import { readFileSync } from 'node:fs'
import lineOfJSONError from '../rules/texts/lineOfJSONError.ts'

/** What people write by hand; who made a mistake reads where. */
export default function readJSON(file: string) {
  const text = readFileSync(file, 'utf8')
  try {
    return JSON.parse(text)
  } catch {
    const message = `${file} isn't valid JSON. Check line ${lineOfJSONError(text)}.`
    // Where in the build it was read helps nobody.
    throw Object.assign(new Error(message), { stack: message })
  }
}
