/*
 * Checks how titlesIn splits a text at commas when titles may contain commas themselves.
 */
import { expect, test } from 'vitest'
import titlesIn from './titlesIn'

/**
 * "Wind" also begins "Wind, gusts", so the longer title has to be tried first.
 */
const titles = ['Rain', 'Wind, gusts', 'Wind', 'Radar']

test.each([
  ['Radar,Rain', ['Radar', 'Rain']],
  [' Rain , Radar, Rain, ', ['Rain', 'Radar']],
  ['Rain,Wind, gusts', ['Rain', 'Wind, gusts']],
  ['Wind,Wind, gusts', ['Wind', 'Wind, gusts']],
  ['Rainfall, Snow ,Wind', ['Rainfall', 'Snow', 'Wind']],
  ['', []],
])('"%s" contains the titles %j', (text, expected) => expect(titlesIn(text, titles)).toEqual(expected))
