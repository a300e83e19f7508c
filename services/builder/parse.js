import lineOfJSONError from '../toolkit/lineOfJSONError.js'

/** What somebody wrote by hand, here or in a file. */
export default function parse(text, name) {
  try {
    return JSON.parse(text)
  } catch (cause) {
    throw new Error(`${name} is no valid JSON: look at line ${lineOfJSONError(text)}.`, { cause })
  }
}
