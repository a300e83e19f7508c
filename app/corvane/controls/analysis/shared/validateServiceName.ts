import getAnalysisTexts from './texts'

/** The maximum length of a name, and of its URL-encoded form. */
const maxLength = 98
const maxEncodedLength = 170

/** Whether a name is valid for a result. If it isn't, the text box gets the error message. */
export default function validateServiceName(
  name: string,
  { textInput }: { textInput?: { invalidMessage: string } | null } = {},
): boolean {
  const errorKey = findError(name)
  if (errorKey && textInput) textInput.invalidMessage = getAnalysisTexts()[errorKey]
  return !errorKey
}

function findError(name: string) {
  if (!name?.trim()) return 'requiredValue'
  // Half of a surrogate pair can't be URL-encoded.
  if (/[:&<>%#?\\"/+]|\p{Surrogate}/u.test(name)) return 'invalidServiceName'
  if (name.length > maxLength) return 'invalidServiceNameLength'
  if (encodeURIComponent(name).length > maxEncodedLength) return 'invalidEncodedServiceNameLength'
  return null
}
