import jsapi from 'corvane/nls/jsapi'

/** Says in an element beside a result that its service has kept some of it back; nothing where it is whole. */
export default function noteIncomplete<Node extends HTMLElement>(node: Node, isWhole = true): Node {
  node.hidden = isWhole
  node.textContent = isWhole ? '' : jsapi.layers.partOfResult
  return node
}
