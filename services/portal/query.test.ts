import { expect, test } from 'vitest'
import parseQuery, { wordsOf } from './query'

const map = {
  exact: { type: ['Web Map'], owner: ['pat'], access: ['public'], group: ['basemaps'], id: ['1'] },
  texts: { title: [wordsOf('City Trees')], tags: ['parks', 'green space'] },
}

test.each([
  ['', true],
  ['trees', true],
  ['tre', true],
  ['ees', false],
  ['shrubs OR trees', true],
  ['trees shrubs', false],
  ['type:"web map"', true],
  ['type:"Web"', false],
  ['type: "Web Map" AND access:public', true],
  ['title:City Trees', true],
  ['title:"trees city"', false],
  ['tags:"green space"', true],
  [' (  type:"Web Map"  OR  type:"Web Scene"  )  -type:"Web Mapping Application" ', true],
  [' (  type:"Web Map"  )  -type:"Web Map" ', false],
  ['owner:pat AND  AND (access:org OR access:public) ', true],
  ['owner:pat AND NOT (access:org OR access:public)', false],
  ['-owner:corvane_he  -owner:corvane_fr ', true],
  ['group:"basemaps"  OR group:other', true],
  ['trees AND (type:"Web Map"', true],
  ['trees) type:"Web Scene"', false],
  ['owner:p*', true],
  ['owner:*a*t', true],
  ['owner:*a', false],
  [`${'('.repeat(100_000)}trees`, true],
  ['constructor:trees', false],
  ['nofield:trees', false],
  ['green-space', true],
])('the search $0 finds the map: $1', (text, found) => {
  expect(parseQuery(text).matches(map)).toBe(found)
})
