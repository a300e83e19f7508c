import jsapi from 'corvane/nls/jsapi'

/** Shows a note that the service has left out part of a result, or hides it if the result is complete. */
export default function noteIncomplete<Node extends HTMLElement>(node: Node, isWhole = true): Node {
  node.hidden = isWhole
  node.textContent = isWhole ? '' : jsapi.layers.partOfResult
  return node
}
