/** The frame and looks that all pages of the portal share; `content` is markup. */
export function frame(title: string, content: string): string {
  return `<!doctype html>
<html lang="en">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<title>${escaped(title)} · Demonstration Portal</title>
<style>${style}</style>
</head>
<body><main><p class="portal">Demonstration Portal</p>${content}</main></body>
</html>`
}

export function messagePage(title: string, text: string): string {
  return frame(title, `<h1>${escaped(title)}</h1><p>${escaped(text)}</p>`)
}

export function escaped(text: string): string {
  return text.replace(/[&<>"']/g, (character) => `&#${character.charCodeAt(0)};`)
}

const style = `
:root { color-scheme: light dark; --ground: #e8eef2; --sheet: #fff; --text: #1d2b36; --soft: #566773;
  --line: #8496a3; --accent: #0b6199; --on-accent: #fff; --failed: #a8201a }
@media (prefers-color-scheme: dark) { :root { --ground: #10181e; --sheet: #1b262e; --text: #eef3f6;
  --soft: #a9b8c3; --line: #6d7f8c; --accent: #7cc4f5; --on-accent: #0c1a24; --failed: #ff9d94 } }
* { box-sizing: border-box }
body { margin: 0; min-height: 100vh; min-height: 100dvh; display: grid; place-items: center; padding: 16px;
  background: var(--ground); color: var(--text); font: 16px/1.5 system-ui, sans-serif }
main { width: 100%; max-width: 384px; padding: 32px; background: var(--sheet); border-radius: 12px;
  box-shadow: 0 1px 3px #0003, 0 12px 32px #0000001a }
h1 { margin: 0; font-size: 26px; line-height: 1.25; overflow-wrap: anywhere }
.portal { margin: 0 0 24px; color: var(--accent); font-weight: 600 }
.host { margin: 4px 0 0; color: var(--soft); overflow-wrap: anywhere }
form { margin-top: 20px }
label { display: block; margin: 16px 0 6px; font-weight: 600 }
input:not([type=hidden]), button { width: 100%; min-height: 44px; border-radius: 6px; font: inherit }
input:not([type=hidden]) { padding: 8px 12px; border: 1px solid var(--line); background: transparent; color: inherit }
button { margin-top: 24px; border: 0; background: var(--accent); color: var(--on-accent); font-weight: 600;
  cursor: pointer }
button.plain { margin-top: 8px; background: none; color: var(--accent) }
button:hover { filter: brightness(1.1) }
:focus-visible { outline: 3px solid var(--accent); outline-offset: 2px }
img { display: block; width: 100%; margin-top: 20px; border-radius: 6px }
a { color: var(--accent) }
.failed { margin: 0; color: var(--failed); font-weight: 600 }
@media (max-width: 480px) { body { place-items: start center; padding: 0; background: var(--sheet) }
  main { box-shadow: none; padding: 32px 24px } }
`
