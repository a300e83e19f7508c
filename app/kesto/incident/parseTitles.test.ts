import { expect, test } from 'vitest'
import parseTitles from './parseTitles'

const titles = ['Rain', 'Wind, gusts', 'Wind', 'Radar']

test.each([
  ['Radar,Rain', ['Radar', 'Rain']],
  [' Rain , Radar, Rain, ', ['Rain', 'Radar']],
  ['Rain,Wind, gusts', ['Rain', 'Wind, gusts']],
  ['Wind,Wind, gusts', ['Wind', 'Wind, gusts']],
  ['Rainfall, Snow ,Wind', ['Rainfall', 'Snow', 'Wind']],
  ['', []],
])('"%s" contains the titles %j', (text, expected) => expect(parseTitles(text, titles)).toEqual(expected))
