export interface Options {
  /** 0 takes a free one. */
  port: number
  /** Where data and files are kept; null keeps nothing (tests). */
  folder: string | null
  onProgress?: (text: string) => void
}

export interface Services {
  address: string
  close(): Promise<void>
}

export async function startServices(_options: Options): Promise<Services> {
  throw new Error('The services are not there yet.')
}
