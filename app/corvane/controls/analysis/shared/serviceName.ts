import analysisTexts from './texts'

/** Of the name itself, and of the name as addresses carry it. */
const longest = 98
const longestInAddress = 170

/** Whether a result can have a name; a text box is told what is wrong with it. */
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
  // Half of a pair of characters can't be written into an address.
  if (/[:&<>%#?\\"/+]|\p{Surrogate}/u.test(name)) return 'invalidServiceName'
  if (name.length > longest) return 'invalidServiceNameLength'
  if (encodeURIComponent(name).length > longestInAddress) return 'invalidEncodedServiceNameLength'
  return null
}
