import type { CodeStartConfig, EngineEvent, EngineStatus } from './coding'

/** The origin of the desktop's page. No server listens there, but browsers trust names in `.localhost` as they do HTTPS. */
export const DESKTOP_ORIGIN = 'http://velmora.localhost'

/*
 * The functions that the shell puts on the window of the desktop's page before its scripts run. In a browser there are none. They
 * reject with an error in Portuguese, which the page shows.
 */

/** The error for a second command while one runs. The page may learn only from it that a command is running. */
export const COMMAND_RUNS = 'Já existe um comando rodando. Pare ele antes.'

/** How the error begins when an engine has ended by itself. The exit code may follow. */
export const ENGINE_ENDED = 'o motor de código encerrou'

/** `tem`: whether there is a newer version. */
export type UpdateInfo = { tem: false } | { tem: true; versao: string; url: string }

export interface VelmoraDesktop {
  isDesktop: true
  platform: 'win32' | 'darwin' | 'linux'
  version: string
  checkUpdate(): Promise<UpdateInfo>
  /** Calls `listen` with the path of each saved download. */
  onDownload(listen: (path: string) => void): void
  /** Whether this machine's service has ended since `since` (a `Date.now()`), and runs again. Waits for its restart. */
  serviceCameBack(since: number): Promise<boolean>
  /** Tells the shell who is signed in, or null. A sign-out ends agents and commands, and deletes the device token. */
  setAccount(id: string | null): Promise<void>
}

/** A piece of a command's output. `termSaid` also lists the commands themselves, as 'cmd'. */
export interface TerminalChunk {
  id: number
  /** The project's folder in which the command runs. */
  pasta: string
  canal: 'saida' | 'erro' | 'cmd'
  texto: string
}

/** The end of a command: its exit code, -1 if it couldn't start, -2 if a signal ended it. */
export interface TerminalEnd {
  id: number
  pasta: string
  codigo: number
  /** Whether it had left programs in the background, which were ended too. */
  hadLeft?: boolean
}

/** A changed file: its path, its state (modified, added, deleted, renamed), and the numbers of added and deleted lines. */
export interface ChangedFile {
  p: string
  s: 'M' | 'A' | 'D' | 'R'
  a: number
  d: number
}

type GitStatusSummary = { ok: true; arquivos: ChangedFile[] } | { ok: false; semGit?: true; semRepo?: true }
type GitFileDiff = { ok: true; diff: string } | { ok: false; semGit?: true }

/** Folders are absolute paths. Only those that the person picked on this device are served. */
export interface VelmoraCode {
  start(config: CodeStartConfig): Promise<{ port: number | null }>
  stop(): Promise<{ ok: true }>
  status(): Promise<EngineStatus>
  request(metodo: string, rota: string, corpo?: unknown): Promise<unknown>
  subscribe(): Promise<{ ok: true }>
  onEvent(listen: (event: EngineEvent) => void): void
  onError(listen: (text: string) => void): void
  /** Stores the account's device token. The page can't read it back. */
  tokenSet(token: string): Promise<{ persistido: boolean }>
  tokenHas(): Promise<boolean>
  tokenClear(): Promise<{ ok: true }>
  pickFolder(): Promise<string | null>
  logErros(desde?: number): Promise<string[]>
  previewStart(pasta: string): Promise<{ base: string }>
  previewStop(): Promise<{ ok: true }>
  termRun(comando: string, pasta: string): Promise<{ id: number }>
  termStop(): Promise<{ parado: boolean }>
  /** The output of the latest commands, for a reloaded page. */
  termSaid(): Promise<(TerminalChunk | TerminalEnd)[]>
  /** Deletes the stored output of the commands in a folder. */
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

export const MAX_ENTRIES = 2000

type Done<More = unknown> = ({ success: true; error?: undefined } & More) | { success: false; error: string }

/**
 * The files of the folder that a thread is linked to. With `folder`, a path must lie within it, even after following links.
 * Without it, it may lie in any folder that the person picked.
 */
export interface Workspace {
  selectFolder(): Promise<string | null>
  /**
   * Lists a folder with all its subfolders, upper levels first, without generated ones such as `node_modules`. A list that is cut
   * has `MAX_ENTRIES` + 1 entries.
   */
  readTree(folder: string): Promise<WorkspaceEntry[]>
  createFolder(path: string, folder?: string): Promise<Done>
  /** `version` changes with the text; `isPart` means that the file is longer than `content`. */
  readFile(
    path: string,
    folder?: string,
  ): Promise<
    | { type: 'text'; content: string; version: string; isPart: boolean }
    | { type: 'error'; error: string }
    | { type: 'binary' }
  >
  /**
   * Shows how writing `text` would change a file: as lines of a diff, with the version that would be replaced. That is null for a
   * new file, and for one outside the folder.
   */
  compareFile(path: string, text: string, folder?: string): Promise<Done<{ from: string | null; change?: string }>>
  /**
   * Writes a file, keeping its encoding and line ends. Fails if the present text isn't the version `from`. For a file outside the
   * folder, the person is shown the change and has to agree.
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
