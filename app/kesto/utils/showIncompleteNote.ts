import jsapi from 'corvane/nls/jsapi'

/** Shows a note that the service has left out part of a result, or hides it if the result is complete. */
export default function showIncompleteNote<Node extends HTMLElement>(node: Node, isComplete = true): Node {
  node.hidden = isComplete
  node.textContent = isComplete ? '' : jsapi.layers.partOfResult
  return node
}
