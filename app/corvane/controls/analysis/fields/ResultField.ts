import make from 'toolkit/make'
import analysis from '../../../nls/analysis'
import request from '../../../request'
import FolderSelect from '../form/FolderSelect'
import utils from '../utils'
import Field from './Field'

const texts = analysis.analysisTools.form

interface User {
  portalUrl: string
  username: string
}

/** The name of the result in the portal, and its folder. */
export default class ResultField extends Field<string> {
  #name = this.labelled(make('input', 'toolkit-input', { type: 'text', autocomplete: 'off' }))
  #folder = this.own(new FolderSelect())
  #user: User | null = null
  #proposed = ''
  /** The title that the current proposal is based on. */
  #title: string | null = null

  constructor(private hasFolder: boolean) {
    super(texts.resultName)
    this.inputs.append(this.#name)
  }

  /** Proposes a name, unless the user has entered one. */
  async propose(title: string): Promise<void> {
    if (title === this.#title || this.#name.value !== this.#proposed) return
    this.#title = title
    const usable = usableName(title)
    this.#name.value = this.#proposed = usable
    const free = this.#user ? await freeName(usable, this.#user) : usable
    if (this.#name.value === usable) this.#name.value = this.#proposed = free
  }

  /** Proposes the next available name after a run, because each result needs its own. */
  async renew(): Promise<void> {
    const used = this.#name.value
    const free = this.#user && !this.destroyed ? await freeName(used, this.#user) : used
    if (this.#name.value !== used) return
    if (this.#proposed === used) this.#proposed = free
    this.#name.value = free
  }

  /** Offers the folders of the signed-in user. */
  async welcome(user: User): Promise<void> {
    this.#user = user
    // Let the same name be proposed again: only now can we check whether it is available.
    this.#title = null
    if (!this.hasFolder) return
    const { portalUrl, username } = user
    const url = `${portalUrl}/sharing/rest/content/users/${encodeURIComponent(username)}`
    const { folders } = await request<{ folders?: { id: string; title: string }[] }>({
      url,
      content: { f: 'json', num: 1 },
    })
    const folderStore = utils.createFolderStore(folders ?? [], username)
    await utils.setupFoldersUI({ folderSelect: this.#folder, folderStore, username })
    const row = make('label', 'folder', { textContent: texts.folder })
    row.append(this.#folder.domNode)
    // Put the folder below the error message, which belongs to the name.
    this.domNode.append(row)
  }

  read(): string {
    const folderId = this.#folder.value || undefined
    return JSON.stringify({
      serviceProperties: { name: this.#name.value.trim() },
      itemProperties: { itemId: newId(), folderId },
    })
  }

  protected override problem(): string {
    const textInput = { invalidMessage: '' }
    utils.validateServiceName(this.#name.value, { textInput })
    return textInput.invalidMessage
  }
}

/** Names of layers may contain what isn't allowed in the name of a result. */
function usableName(title: string): string {
  let name = title
    .replace(/[:&<>%#?\\"/+]+/g, ' ')
    .replace(/\s+/g, ' ')
    .trim()
  while (name && !utils.validateServiceName(`${name} 100`)) name = [...name].slice(0, -1).join('')
  return name
}

/** Returns "Buffers 2" if the user already has "Buffers". */
async function freeName(name: string, { portalUrl, username }: User): Promise<string> {
  const plain = name.replace(/ \d{1,2}$/, '')
  const q = `owner:"${username}" title:"${plain}"`
  const { results = [] } = await request<{ results?: { title: string }[] }>({
    url: `${portalUrl}/sharing/rest/search`,
    content: { f: 'json', q, num: 100 },
  }).catch(() => ({ results: [] }))
  const taken = new Set(results.map(({ title }) => title.toLowerCase()))
  let free = name
  for (let number = 2; taken.has(free.toLowerCase()); number++) free = `${plain} ${number}`
  return free
}

function newId(): string {
  const bytes = [...crypto.getRandomValues(new Uint8Array(16))]
  return bytes.map((byte) => byte.toString(16).padStart(2, '0')).join('')
}
