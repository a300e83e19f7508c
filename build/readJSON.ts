import { readFileSync } from 'node:fs'
import lineOfJSONError from '../rules/texts/lineOfJSONError.ts'

/** Reads a file that users edit. If it isn't valid, the error says on which line. */
export default function readJSON(file: string) {
  // This also removes the byte order mark that some editors on Windows add.
  const text = new TextDecoder().decode(readFileSync(file))
  try {
    return JSON.parse(text)
  } catch {
    const message = `${file} isn't valid JSON. Check line ${lineOfJSONError(text)}.`
    // Users don't need to know where in the build this happened.
    throw Object.assign(new Error(message), { stack: message })
  }
}
