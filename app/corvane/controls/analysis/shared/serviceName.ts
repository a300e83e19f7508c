import analysisTexts from './texts'

/** The maximum length of a name, and of its URL-encoded form. */
const longest = 98
const longestInAddress = 170

/** Whether a name is valid for a result. If it isn't, the text box gets the error message. */
export default function validateServiceName(
  name: string,
  { textInput }: { textInput?: { invalidMessage: string } | null } = {},
): boolean {
  const fault = faultOf(name)
  if (fault && textInput) textInput.invalidMessage = analysisTexts()[fault]
  return !fault
}

function faultOf(name: string) {
  if (!name?.trim()) return 'requiredValue'
  // Half of a surrogate pair can't be URL-encoded.
  if (/[:&<>%#?\\"/+]|\p{Surrogate}/u.test(name)) return 'invalidServiceName'
  if (name.length > longest) return 'invalidServiceNameLength'
  if (encodeURIComponent(name).length > longestInAddress) return 'invalidEncodedServiceNameLength'
  return null
}
