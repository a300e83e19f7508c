/** Adds an item to the list of its group, and creates the list if necessary. */
export default function addTo<Key, Item>(groups: Map<Key, Item[]>, key: Key, item: Item) {
  const group = groups.get(key)
  if (group) group.push(item)
  else groups.set(key, [item])
}
