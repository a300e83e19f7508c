import { readFileSync } from 'node:fs'
import html, { Markup } from './html'

const style = new Markup(readFileSync(new URL('page.css', import.meta.url), 'utf8'))

const name = 'Demonstration Portal'

/** The frame and looks that all pages share: a card with a form or a message, or a whole sheet. */
export default function frame(
  title: string,
  content: Markup,
  kind: 'card' | 'sheet' = 'card',
  language = 'en',
): string {
  return html`<!doctype html>
<html lang="${language}" dir="${/^(ar|he)$/.test(language) ? 'rtl' : 'ltr'}">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<title>${title === name ? name : `${title} · ${name}`}</title>
<style>${style}</style>
</head>
<body class="${kind}"><main>
<p class="portal">${kind === 'card' ? name : html`<a href="/portal/">${name}</a>`}</p>${content}</main></body>
</html>`.text
}

export function messagePage(title: string, text: string): string {
  return frame(title, html`<h1>${title}</h1><p>${text}</p>`)
}
