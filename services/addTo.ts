/** Puts an item into the list of its group; the first one begins it. */
export default function addTo<Key, Item>(groups: Map<Key, Item[]>, key: Key, item: Item) {
  const group = groups.get(key)
  if (group) group.push(item)
  else groups.set(key, [item])
}
