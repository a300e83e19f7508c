/** The icons of the rich-text editor by editing command, as paths of lines in a box of 24 by 24. */
const icons: Record<string, string> = {
  bold: 'M7 5h6a3.5 3.5 0 0 1 0 7H7zM7 12h7a3.5 3.5 0 0 1 0 7H7z',
  italic: 'M10 5h8M6 19h8M14 5l-4 14',
  underline: 'M7 4v7a5 5 0 0 0 10 0V4M6 20h12',
  foreColor: 'M7 15l5-11 5 11M8.8 11h6.4',
  hiliteColor: 'M14 4l6 6-8 7H8l-2-2v-3zM6 17l-2 2',
  justifyLeft: 'M4 6h16M4 10h10M4 14h16M4 18h10',
  justifyCenter: 'M4 6h16M7 10h10M4 14h16M7 18h10',
  justifyRight: 'M4 6h16M10 10h10M4 14h16M10 18h10',
  justifyFull: 'M4 6h16M4 10h16M4 14h16M4 18h16',
  insertOrderedList:
    'M10 6h10M10 12h10M10 18h10M4 4.5l1.5-.5v4M4 11h2.5L4 14h2.5M4 17h2.5l-1.5 1.5a1 1 0 1 1-1 1.5',
  insertUnorderedList: 'M10 6h10M10 12h10M10 18h10M5 6h.01M5 12h.01M5 18h.01',
  indent: 'M4 5h16M11 10h9M11 14h9M4 19h16M4 9.5l3 2.5-3 2.5',
  outdent: 'M4 5h16M11 10h9M11 14h9M4 19h16M7 9.5L4 12l3 2.5',
  createLink: 'M10 14a4 4 0 0 0 6 0l3-3a4 4 0 0 0-6-6l-1 1M14 10a4 4 0 0 0-6 0l-3 3a4 4 0 0 0 6 6l1-1',
  unlink: 'M15 15l4-4a4 4 0 0 0-6-6l-1 1M9 9l-4 4a4 4 0 0 0 6 6l1-1M4 4l16 16',
  pasteFromWord: 'M8 5H5v15h14V5h-3M8 3h8v4H8zM8 11l1.5 5L12 12l2.5 4 1.5-5',
  undo: 'M8 5L4 9l4 4M4 9h10a5 5 0 0 1 0 10H9',
  redo: 'M16 5l4 4-4 4M20 9H10a5 5 0 0 0 0 10h5',
  image: 'M4 5h16v14H4zM4 16l5-5 4 4 3-3 4 4M15.5 9h.01',
}

export default icons

export function drawIcon(name: string): SVGSVGElement {
  const namespace = 'http://www.w3.org/2000/svg'
  const svg = document.createElementNS(namespace, 'svg')
  svg.setAttribute('viewBox', '0 0 24 24')
  svg.setAttribute('aria-hidden', 'true')
  const path = document.createElementNS(namespace, 'path')
  path.setAttribute('d', icons[name] ?? '')
  svg.append(path)
  return svg
}
