import Popup from 'kesto/controls/Popup'
import { escapeHTML } from 'toolkit/template'
import type { Section } from '../controls'

const text = '<p>Roads, rivers and railways. </p>'
const buttons = [
  { label: 'OK', disable: true },
  { label: 'Cancel', classNames: ['kesto-btn-vacation'] },
]

export default ((_show, open) => {
  open('As high as its content', () => {
    new Popup({
      title: 'Choose a source',
      content: escapeHTML(text.repeat(3)),
      autoHeight: true,
      width: 500,
      buttons,
    })
  })
  open('Fixed height', () => {
    new Popup({
      title: 'Choose a source',
      content: escapeHTML(text.repeat(30)),
      height: 380,
      width: 640,
      buttons,
    })
  })
  open('As high as the page allows', () => {
    new Popup({ title: 'Choose a source', content: escapeHTML(text.repeat(60)) })
  })
}) satisfies Section
