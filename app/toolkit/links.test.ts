import { expect, test } from 'vitest'
import { typedUrl } from './links'

test.each([
  ['www.example.org/plan', 'http://www.example.org/plan'],
  [' example.org:8080?a=b ', 'http://example.org:8080?a=b'],
  ['www.example.org/logo.png', 'http://www.example.org/logo.png'],
  ['town.hall@example.org', 'mailto:town.hall@example.org'],
  ['https://example.org', 'https://example.org'],
  // Relative to the page
  ['images/logo.png', 'images/logo.png'],
  ['contact.php?to=parks', 'contact.php?to=parks'],
  ['/parks', '/parks'],
  ['javascript:alert(1)', null],
  ['', null],
])('the typed URL "%s" becomes %s', (typed, expected) => expect(typedUrl(typed)).toBe(expected))
