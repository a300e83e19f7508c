/** What users type, letter by letter, with common mistakes. */
const texts = ['Copenhagn', 'paris texas', 'Sao Paulo', 'springfeild ilinois', '1102 O Street', 'Reykjavk']

/** Measures how many milliseconds suggestions take after each letter, among all towns in the world. */
export default async function measureSuggestions(servicesUrl) {
  const service = `${servicesUrl}/server/rest/services/World/GeocodeServer/suggest`
  const measureSuggestion = async (text) => {
    const start = performance.now()
    const response = await fetch(`${service}?${new URLSearchParams({ f: 'json', text, maxSuggestions: 6 })}`)
    if (!(await response.json()).suggestions) throw new Error(`There are no suggestions for "${text}".`)
    return performance.now() - start
  }
  for (const text of texts) await measureSuggestion(text)
  const times = []
  for (const text of texts) {
    for (let length = 1; length <= text.length; length++)
      times.push(await measureSuggestion(text.slice(0, length)))
  }
  return times
}
