import { expect, it } from 'vitest'
import Graphic from '../graphic'
import FeatureLayer from '../layers/FeatureLayer'
import PopupTemplate, { type PopupInfo } from './PopupTemplate'

const attributes = {
  NAME: '<b>O\u2019Brien</b>',
  POP: 1234567.891,
  KIND: 2,
  BORN: Date.UTC(2020, 4, 17, 12),
  SITE: 'https://example.org/?a=1&b=2',
  HIDDEN: 'secret',
}
const format = { places: 1, digitSeparator: true }
const info: PopupInfo = {
  title: 'Town: {NAME}',
  fieldInfos: [
    { fieldName: 'NAME', label: 'Name', visible: true },
    { fieldName: 'POP', label: 'People', visible: true, format },
    { fieldName: 'KIND', visible: true },
    { fieldName: 'BORN', visible: true, format: { dateFormat: 'longMonthDayYear' } },
    { fieldName: 'SITE', visible: true },
    { fieldName: 'HIDDEN', visible: false },
    { fieldName: 'expression/twice', label: 'Twice', visible: true },
  ],
}

const queryPhotos = (async (objectId: number) => [
  { id: 1, objectId, name: `Photo of ${objectId}`, url: 'https://example.org/1' },
]) as unknown as FeatureLayer['queryAttachmentInfos']

function createContent(
  description: PopupInfo,
  queryAttachmentInfos: FeatureLayer['queryAttachmentInfos'] = queryPhotos,
): HTMLElement {
  const domain = { type: 'codedValue' as const, codedValues: [{ code: 2, name: 'City' }] }
  const fields = [{ name: 'KIND', type: 'corvaneFieldTypeInteger', domain }]
  const layer = new FeatureLayer(
    { layerDefinition: { fields, objectIdField: 'KIND', hasAttachments: true } },
    { infoTemplate: new PopupTemplate(description) },
  )
  layer.queryAttachmentInfos = queryAttachmentInfos
  return layer.add(new Graphic(null, null, attributes)).getContent() as HTMLElement
}

it('lists the visible fields with formatted values', () => {
  const rows = [...createContent(info).querySelectorAll('tr')].map((row) =>
    [...row.cells].map((cell) => cell.textContent).join('='),
  )
  expect(rows).toEqual([
    'Name=<b>O’Brien</b>',
    'People=1,234,567.9',
    'KIND=City',
    'BORN=May 17, 2020',
    `SITE=${attributes.SITE}`,
  ])
  expect(new Graphic(null, null, attributes, new PopupTemplate(info)).getTitle()).toBe(
    'Town: &lt;b&gt;O’Brien&lt;/b&gt;',
  )
})

it('matches field names regardless of case, and keeps the line breaks of values', () => {
  const template = new PopupTemplate({
    title: '{NAME}',
    description: '<p title="{NOTES}">{NOTES}</p>',
    fieldInfos: [{ fieldName: 'SIZE', format }],
    mediaInfos: [{ type: 'piechart', value: { fields: ['SIZE'] } }],
  })
  const graphic = new Graphic(null, null, { name: 'Mill', size: 4, notes: 'One\n<two>' }, template)
  expect(graphic.getTitle()).toBe('Mill')
  const content = graphic.getContent() as HTMLElement
  const text = content.querySelector('p')!
  expect([text.innerHTML, text.title]).toEqual(['One<br>&lt;two&gt;', 'One\n<two>'])
  expect(content.querySelector('figure')!.textContent).toContain('4.0')
})

it('fills a description, images, and charts, and removes scripts', async () => {
  const content = createContent({
    ...info,
    description: '<p onclick="alert(1)">{POP} in <a href="{SITE}">{NAME}</a></p><script>alert(1)</script>',
    showAttachments: true,
    mediaInfos: [
      {
        type: 'image',
        title: 'Look',
        value: { sourceURL: 'data:image/gif;base64,R0lGODlh', linkURL: '{SITE}' },
      },
      { type: 'piechart', value: { fields: ['POP', 'KIND'] } },
      { type: 'barchart', value: { fields: ['POP', 'KIND'], normalizeField: 'KIND' } },
    ],
  })
  expect(content.querySelector('p')!.innerHTML).toBe(
    '1,234,567.9 in <a href="https://example.org/?a=1&amp;b=2" target="_blank" rel="noopener noreferrer">&lt;b&gt;O’Brien&lt;/b&gt;</a>',
  )
  expect(content.querySelectorAll('script, table')).toHaveLength(0)
  expect(content.querySelector<HTMLAnchorElement>('figure a')!.href).toBe(attributes.SITE)
  expect(content.querySelectorAll('svg path')).toHaveLength(2)
  expect([...content.querySelectorAll('.chartParts')].map(({ textContent }) => textContent)).toEqual([
    'People: 1,234,567.9KIND: City',
    'People: 617,284KIND: 1',
  ])
  await expect
    .poll(() => content.querySelector('.attachmentsSection:not(.hidden) li')?.textContent)
    .toBe('Photo of 2')
})

it('keeps a value inside its HTML attribute, even if the author left out the quotes', () => {
  const template = new PopupTemplate({ description: '<i title="1 > 0">{SITE}</i> <a href={SITE}>Visit</a>' })
  const SITE = 'https://example.org/ style=position:fixed\nclass=own'
  const content = new Graphic(null, null, { SITE }, template).getContent() as HTMLElement
  const link = content.querySelector('a')!
  expect([link.className, link.style.length, link.textContent]).toEqual(['', 0, 'Visit'])
  expect(content.querySelector('i')!.textContent).toBe(SITE.replace('\n', ''))
})

it("shows that attachments can't be read, and hides the section if there are none", async () => {
  const content = createContent({ ...info, showAttachments: true }, (() =>
    Promise.reject(new Error('Closed today.'))) as never)
  document.body.append(content)
  const section = content.querySelector('.attachmentsSection')!
  await expect.poll(() => section.textContent).toBe('AttachmentsClosed today.Try again')
  const emptyContent = createContent({ ...info, showAttachments: true }, (async () => []) as never)
  content.replaceWith(emptyContent)
  await new Promise((resolve) => setTimeout(resolve, 20))
  expect(emptyContent.querySelector('.attachmentsSection')!.checkVisibility()).toBe(false)
  emptyContent.remove()
})

it('keeps the markup of rich text fields, and takes the order of day and month from other records', () => {
  const template = new PopupTemplate({
    description: '<i>{TEXT}</i> {DAY}',
    fieldInfos: [
      { fieldName: 'TEXT', stringFieldOption: 'richtext' },
      { fieldName: 'DAY', format: { dateFormat: 'shortDate' } },
    ],
  })
  const layer = new FeatureLayer({ layerDefinition: { objectIdField: 'ID' } }, { infoTemplate: template })
  const [graphic] = ['1/2/2025', '31/12/2025'].map((DAY, ID) =>
    layer.add(new Graphic(null, null, { ID, DAY, TEXT: '<a href="/x" onclick="alert(1)">3 m' })),
  )
  const main = (graphic!.getContent() as HTMLElement).querySelector('.mainSection')!
  expect(main.innerHTML).toMatch(/<i><a [^>]*target="_blank"[^>]*>3 m<\/a><\/i> 2\/1\/2025/)
  expect(main.innerHTML).not.toContain('alert')
})
