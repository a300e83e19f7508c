import fieldNameMatcher from '../../rules/fields/fieldNameMatcher'
import type { RecordJson } from '../../rules/records/keys'
import readRecords, { type Described } from '../../rules/records/readRecords'
import renamed from '../../rules/records/renamed'
import valuesByType from '../../rules/records/valuesByType'
import type { Answer, Question } from '../../rules/records/ways'
import ServiceFault from '../ServiceFault'
import type AnswerReader from './AnswerReader'
import type { Parameters } from './AnswerReader'

/** How many requests run at the same time. */
const together = 4

interface Description extends Described {
  fields?: { name: string; type: string }[] | null
}

/**
 * Reads all records of another server's layer, with the field names of its description. The result isn't whole if the
 * server holds some back, or if there are more than `most`.
 */
export default async function readAll<Feature extends RecordJson>(
  reader: AnswerReader,
  url: string,
  question: Question,
  description: Description,
  most: number,
): Promise<{ features: Feature[]; isWhole: boolean }> {
  const { fields } = description
  const rename = fieldNameMatcher((fields ?? []).map(({ name }) => name))
  const ask = async (asked: Question) => {
    const answer = await reader.json<Answer>(`${url}/query`, asked as Parameters)
    if (answer.features === undefined && !asked.returnIdsOnly && !asked.returnCountOnly)
      throw new ServiceFault(400, 'Its server returned an unexpected response.')
    return renamed(answer, rename)
  }
  const pages = readRecords(ask, question, () => description, { together })
  const features: Feature[] = []
  let page = await pages.next()
  for (; !page.done && features.length <= most; page = await pages.next())
    for (const feature of valuesByType(page.value.features ?? [], fields)) features.push(feature as Feature)
  return { features, isWhole: page.done === true && page.value }
}
