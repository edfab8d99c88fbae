import type { CodeStartConfig, EngineEvent, EngineStatus } from './coding'

/** Where the desktop's page stands. Nothing listens there; the name's ending alone makes it a secure context. */
export const DESKTOP_ORIGIN = 'http://velmora.localhost'

/**
 * What the desktop's page can ask of its shell. The bridges stand on the page's window before its scripts run; in a
 * browser there are none. Whatever fails is rejected with a text in Portuguese that the page shows.
 */

/** Why another command can't begin: the page may not know of the one that runs. */
export const COMMAND_RUNS = 'Já existe um comando rodando. Pare ele antes.'

/** How the words begin that tell of an engine's end. Its exit code may follow. */
export const ENGINE_ENDED = 'o motor de código encerrou'

/** A newer version, where there is one. */
export type UpdateInfo = { tem: false } | { tem: true; versao: string; url: string }

export interface VelmoraDesktop {
  isDesktop: true
  platform: 'win32' | 'darwin' | 'linux'
  version: string
  checkUpdate(): Promise<UpdateInfo>
  /** Tells the path at which a download was kept. */
  onDownload(listen: (path: string) => void): void
  /** Whether this machine's service has ended since then (`Date.now()`). It answers when that is there again. */
  serviceCameBack(since: number): Promise<boolean>
  /** Says who is signed in, or null. What somebody started here ends when they leave, and their device token goes. */
  setAccount(id: string | null): Promise<void>
}

/** A piece of a command's output. Among what was `termSaid`, the command itself comes before it. */
export interface TerminalChunk {
  id: number
  /** The project's folder that it runs in. */
  pasta: string
  canal: 'saida' | 'erro' | 'cmd'
  texto: string
}

/** A command's end: its own code, -1 when it never began, -2 when it was ended. */
export interface TerminalEnd {
  id: number
  pasta: string
  codigo: number
  /** What it had left running in the background was ended with it. */
  hadLeft?: boolean
}

/** A changed file: modified, added, deleted or moved, with its added and deleted lines. */
export interface ChangedFile {
  p: string
  s: 'M' | 'A' | 'D' | 'R'
  a: number
  d: number
}

type GitStatusSummary = { ok: true; arquivos: ChangedFile[] } | { ok: false; semGit?: true; semRepo?: true }
type GitFileDiff = { ok: true; diff: string } | { ok: false; semGit?: true }

/** Folders are absolute paths, and each was picked natively on this device: no other one is served. */
export interface VelmoraCode {
  start(config: CodeStartConfig): Promise<{ port: number | null }>
  stop(): Promise<{ ok: true }>
  status(): Promise<EngineStatus>
  request(metodo: string, rota: string, corpo?: unknown): Promise<unknown>
  subscribe(): Promise<{ ok: true }>
  onEvent(listen: (event: EngineEvent) => void): void
  onError(listen: (text: string) => void): void
  /** Keeps the account's device token. There is no way to read it back. */
  tokenSet(token: string): Promise<{ persistido: boolean }>
  tokenHas(): Promise<boolean>
  tokenClear(): Promise<{ ok: true }>
  pickFolder(): Promise<string | null>
  logErros(desde?: number): Promise<string[]>
  previewStart(pasta: string): Promise<{ base: string }>
  previewStop(): Promise<{ ok: true }>
  termRun(comando: string, pasta: string): Promise<{ id: number }>
  termStop(): Promise<{ parado: boolean }>
  /** What the latest commands have told, for a page that is loaded anew. */
  termSaid(): Promise<(TerminalChunk | TerminalEnd)[]>
  /** Nobody wants to read any more what was said in a folder. */
  termForget(pasta: string): Promise<void>
  onTermData(listen: (chunk: TerminalChunk) => void): void
  onTermEnd(listen: (end: TerminalEnd) => void): void
  gitStatus(pasta: string): Promise<GitStatusSummary>
  gitDiff(caminho: string, pasta: string): Promise<GitFileDiff>
}

export interface WorkspaceEntry {
  name: string
  path: string
  isDirectory: boolean
  size: number
}

export const MOST_ENTRIES = 2000

type Done<More = unknown> = ({ success: true; error?: undefined } & More) | { success: false; error: string }

/**
 * The folder that a thread is linked to. A call that names it as `folder` reaches what really lies there, behind all links;
 * one that doesn't reaches every folder that was picked.
 */
export interface Workspace {
  selectFolder(): Promise<string | null>
  /**
   * What the folder holds on all its levels, those above first, without what nobody reads. Where there is more than
   * `MOST_ENTRIES`, one more than that is listed.
   */
  readTree(folder: string): Promise<WorkspaceEntry[]>
  createFolder(path: string, folder?: string): Promise<Done>
  /** `version` tells one text from another; `isPart` says that the file has more than this. */
  readFile(
    path: string,
    folder?: string,
  ): Promise<
    | { type: 'text'; content: string; version: string; isPart: boolean }
    | { type: 'error'; error: string }
    | { type: 'binary' }
  >
  /**
   * What a text would change in a file, as lines with the signs of a diff, and the version that it would take the place of:
   * null for a new file, and for one outside of the folder.
   */
  compareFile(path: string, text: string, folder?: string): Promise<Done<{ from: string | null; change?: string }>>
  /**
   * Writes over the text `from` alone, in the file's own form, or makes a new file. Outside of the folder the person is asked
   * first, with what changes there.
   */
  writeFile(path: string, text: string, folder?: string, from?: string | null): Promise<Done<{ version: string }>>
}

declare global {
  interface Window {
    velmoraDesktop?: VelmoraDesktop
    velmoraCode?: VelmoraCode
    workspace?: Workspace
  }
}
