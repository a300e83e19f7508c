import { readFileSync } from 'node:fs'
import isRightToLeft from '../../rules/texts/isRightToLeft'
import html, { Markup } from './html'
import type { Texts } from './textsFor'

const style = new Markup(readFileSync(new URL('page.css', import.meta.url), 'utf8'))

export const portalName = 'Demonstration Portal'

/** The frame and style that all pages share: a card with a form or a message, or a full page. */
export default function frame(
  title: string,
  content: Markup,
  kind: 'card' | 'sheet' = 'card',
  language = 'en',
): string {
  return html`<!doctype html>
<html lang="${language}" dir="${isRightToLeft(language) ? 'rtl' : 'ltr'}">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<title>${title === portalName ? title : `${title} · ${portalName}`}</title>
<style>${style}</style>
</head>
<body class="${kind}"><main>
<p class="portal">${kind === 'card' ? portalName : html`<a href="/portal/">${portalName}</a>`}</p>${content}</main></body>
</html>`.text
}

export function messagePage({ language }: Texts, title: string, content?: Markup | string | false): string {
  return frame(title, html`<h1>${title}</h1>${content && html`<p>${content}</p>`}`, 'card', language)
}
