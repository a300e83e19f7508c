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
  #nameInput = this.connectInput(make('input', 'toolkit-input', { type: 'text', autocomplete: 'off' }))
  #folderSelect = this.own(new FolderSelect())
  #user: User | null = null
  #proposedName = ''
  /** The title that the current proposal is based on. */
  #proposedTitle: string | null = null

  constructor(private hasFolder: boolean) {
    super(texts.resultName)
    this.inputs.append(this.#nameInput)
  }

  /** Proposes a name, unless the user has entered one. */
  async proposeName(title: string): Promise<void> {
    if (title === this.#proposedTitle || this.#nameInput.value !== this.#proposedName) return
    this.#proposedTitle = title
    const validName = toValidName(title)
    this.#nameInput.value = this.#proposedName = validName
    const uniqueName = this.#user ? await findUniqueName(validName, this.#user) : validName
    if (this.#nameInput.value === validName) this.#nameInput.value = this.#proposedName = uniqueName
  }

  /** Proposes the next available name after a run, because each result needs its own. */
  async proposeNextName(): Promise<void> {
    const usedName = this.#nameInput.value
    const uniqueName = this.#user && !this.destroyed ? await findUniqueName(usedName, this.#user) : usedName
    if (this.#nameInput.value !== usedName) return
    if (this.#proposedName === usedName) this.#proposedName = uniqueName
    this.#nameInput.value = uniqueName
  }

  /** Offers the folders of the signed-in user. */
  async loadFolders(user: User): Promise<void> {
    this.#user = user
    // Let the same name be proposed again: only now can we check whether it is available.
    this.#proposedTitle = null
    if (!this.hasFolder) return
    const { portalUrl, username } = user
    const url = `${portalUrl}/sharing/rest/content/users/${encodeURIComponent(username)}`
    const { folders } = await request<{ folders?: { id: string; title: string }[] }>({
      url,
      content: { f: 'json', num: 1 },
    })
    const folderStore = utils.createFolderStore(folders ?? [], username)
    await utils.setupFoldersUI({ folderSelect: this.#folderSelect, folderStore, username })
    const row = make('label', 'folder', { textContent: texts.folder })
    row.append(this.#folderSelect.domNode)
    // Put the folder below the error message, which belongs to the name.
    this.domNode.append(row)
  }

  read(): string {
    const folderId = this.#folderSelect.value || undefined
    return JSON.stringify({
      serviceProperties: { name: this.#nameInput.value.trim() },
      itemProperties: { itemId: createId(), folderId },
    })
  }

  protected override getProblem(): string {
    const textInput = { invalidMessage: '' }
    utils.validateServiceName(this.#nameInput.value, { textInput })
    return textInput.invalidMessage
  }
}

/** Names of layers may contain what isn't allowed in the name of a result. */
function toValidName(title: string): string {
  let name = title
    .replace(/[:&<>%#?\\"/+]+/g, ' ')
    .replace(/\s+/g, ' ')
    .trim()
  while (name && !utils.validateServiceName(`${name} 100`)) name = [...name].slice(0, -1).join('')
  return name
}

/** Returns "Buffers 2" if the user already has "Buffers". */
async function findUniqueName(name: string, { portalUrl, username }: User): Promise<string> {
  const baseName = name.replace(/ \d{1,2}$/, '')
  const q = `owner:"${username}" title:"${baseName}"`
  const { results = [] } = await request<{ results?: { title: string }[] }>({
    url: `${portalUrl}/sharing/rest/search`,
    content: { f: 'json', q, num: 100 },
  }).catch(() => ({ results: [] }))
  const takenNames = new Set(results.map(({ title }) => title.toLowerCase()))
  let uniqueName = name
  for (let number = 2; takenNames.has(uniqueName.toLowerCase()); number++)
    uniqueName = `${baseName} ${number}`
  return uniqueName
}

function createId(): string {
  const bytes = [...crypto.getRandomValues(new Uint8Array(16))]
  return bytes.map((byte) => byte.toString(16).padStart(2, '0')).join('')
}
