/** What users type, letter by letter, with common mistakes. */
const texts = ['Copenhagn', 'paris texas', 'Sao Paulo', 'springfeild ilinois', '1102 O Street', 'Reykjavk']

/** Measures how many milliseconds suggestions take after each letter, among all towns in the world. */
export default async function measureSuggestions(address) {
  const service = `${address}/server/rest/services/World/GeocodeServer/suggest`
  const ask = async (text) => {
    const start = performance.now()
    const answer = await fetch(`${service}?${new URLSearchParams({ f: 'json', text, maxSuggestions: 6 })}`)
    if (!(await answer.json()).suggestions) throw new Error(`There are no suggestions for "${text}".`)
    return performance.now() - start
  }
  for (const text of texts) await ask(text)
  const times = []
  for (const text of texts) {
    for (let length = 1; length <= text.length; length++) times.push(await ask(text.slice(0, length)))
  }
  return times
}
