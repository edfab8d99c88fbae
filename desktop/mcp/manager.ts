import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import type { McpServerConfig } from '../../common/mcp/desktop'
import type { OwnServerInput, ReceivedServer } from '../../common/mcp/servers'
import { newQueue } from '../../common/queue'
import { isRecord } from '../../common/record'
import { sha256 } from '../../common/sha256'
import type { Keychain } from '../window'
import { checkSafeAddress } from './connection'
import { newConnections } from './connections'
import { openEncryptedFile } from './encrypted-file'
import { openKeyRing } from './key-ring'
import { opencodeConfig } from './opencode-config'
import {
  entryOf,
  idOf,
  isEntry,
  mayRun,
  programHash,
  type ServerEntries,
  type ServerEntry,
  validarBasico,
  withOrganisationServers,
} from './server-entries'

interface Options {
  /** The folder with the account's server list and keys. */
  folder: string
  keychain: Keychain
  /** Asks whether a server may be installed, or an organisation's may run. The signal closes the question. */
  confirmar(nome: string, entry: ServerEntry, signal: AbortSignal): Promise<boolean>
  /** Called when anything about the servers has changed. */
  aoMudar(): void
  abrirNavegador(address: string): void
}

const isCloud = (url = '') => /^https:\/\//i.test(url)

/** The tool servers of one account on this machine, from its sign-in to its sign-out. */
export const openToolServers = async ({ folder, keychain, confirmar, aoMudar, abrirNavegador }: Options) => {
  const file = await openEncryptedFile(join(folder, 'mcp-servers.json'), keychain, {
    empty: { servers: {} as Record<string, ServerEntry> },
    isWhole: ({ servers }) => isRecord(servers) && Object.values(servers).every(isEntry),
  })
  const { store, keyTo, putKey, borrowKey } = await openKeyRing(folder, keychain)
  /** This machine's own list: programs, addresses without https, and all servers that the organisation distributes. */
  let entries: ServerEntries = new Map(Object.entries(file.value.servers ?? {}).filter(([, entry]) => isEntry(entry)))
  /** The account's list, which the page hands over as a whole. `entries` takes precedence for a name in both. */
  let nuvem: ServerEntries = new Map()
  /** New names in `nuvem` that the page adds to its list only after the first attempt to connect, which may take a sign-in. */
  const pendingNames = new Set<string>()
  const session = new AbortController()
  const { signal } = session

  const save = () => file.save({ ...file.value, servers: Object.fromEntries(entries) })
  const configOf = (nome: string) => {
    const entry = entries.get(nome) ?? nuvem.get(nome)
    if (!entry) throw new Error(`servidor "${nome}" não existe`)
    return entry
  }
  const names = () => [...new Set([...entries.keys(), ...nuvem.keys()])]

  /** A yes after the account has signed out doesn't count. */
  const askApproval = async (nome: string, entry: ServerEntry) =>
    (await confirmar(nome, entry, signal)) && !signal.aborted

  const askAbout = async (nome: string, entry: ServerEntry) => {
    /** The entry, unless the organisation has changed or removed it meanwhile. */
    const unchanged = () => {
      const entryNow = entries.get(nome)
      return entryNow?.org && programHash(entryNow) === programHash(entry) ? entryNow : undefined
    }
    const before = unchanged()
    if (!before?.enabled || signal.aborted) return running.desconectar(nome)
    // An earlier question may have been about the same server.
    if (mayRun(before)) return
    const yes = await askApproval(nome, entry)
    const now = unchanged()
    if (!now || signal.aborted) return running.desconectar(nome)
    entries.set(nome, yes ? { ...now, aceito: programHash(now) } : { ...now, enabled: false })
    if (!yes) running.desconectar(nome)
    await save()
  }

  const queueQuestion = newQueue()

  /** Asks the person, one question at a time, before a program of an organisation runs on their machine. */
  const requireApproval = async (nome: string, entry: ServerEntry) => {
    if (!mayRun(entry)) await queueQuestion(() => askAbout(nome, entry))
  }

  /** Creates a server's working directory, which outlasts its removal. It is named by a hash, since a name may hold anything. */
  const folderFor = (nome: string) => {
    const workingFolder = join(folder, 'tool-servers', sha256(nome).slice(0, 20))
    mkdirSync(workingFolder, { recursive: true })
    return workingFolder
  }

  const running = newConnections({
    folderFor,
    store,
    openInBrowser: abrirNavegador,
    askConsent: requireApproval,
    onChange: aoMudar,
  })

  const resumoUm = (nome: string) => {
    const entry = configOf(nome)
    const { enabled = false, org, command = '', args = [], url = '' } = entry
    const { status, erro, precisaAuth, tools } = running.stateOf(nome)
    return {
      nome,
      id: idOf(entry),
      status,
      erro,
      enabled,
      org: !!org,
      nuvem: !entries.has(nome) && nuvem.has(nome),
      command,
      url,
      args,
      precisaAuth,
      tools,
    }
  }
  const resumo = () => names().map(resumoUm)

  const conectar = async (nome: string, isRequested?: boolean) => {
    const entry = configOf(nome)
    if (!signal.aborted) await running.conectar(nome, entry, isRequested)
    return resumoUm(nome)
  }
  /** Errors are only shown in the list of servers. */
  const conectarAoFundo = (nome: string) => conectar(nome).catch(() => {})

  const iniciarHabilitados = () => {
    for (const [nome, { enabled }] of entries) if (enabled) void conectarAoFundo(nome)
  }

  return {
    resumo,
    iniciarHabilitados,
    chamarTool: running.chamarTool,
    paraOpencode: () =>
      opencodeConfig(
        names().map(nome => [nome, configOf(nome)]),
        keyTo,
        folderFor,
      ),

    async adicionar(input: string, config: McpServerConfig) {
      const nome = `${input ?? ''}`.trim()
      if (!nome) throw new Error('dê um nome para o servidor')
      const problem = validarBasico(config)
      if (problem) throw new Error(problem)
      const entry = entryOf(config)
      if ((isCloud(entry.url) ? entries : nuvem).has(nome)) throw new Error('já existe um servidor com este nome')
      const { url } = entry
      const token = url && config.token?.trim()
      if (token) checkSafeAddress(url)
      if (!(await askApproval(nome, entry))) throw new Error('instalação cancelada')
      if (token) await putKey(url, token)
      running.forget(nome)
      // The page adds the server to the account's list, and hands that over again.
      if (isCloud(entry.url)) {
        nuvem.set(nome, entry)
        pendingNames.add(nome)
      } else {
        entries.set(nome, entry)
        await save()
      }
      return conectar(nome, true)
    },

    async remover(nome: string) {
      if (entries.get(nome)?.org)
        throw new Error('servidor distribuído pela organização — não é removível aqui (só desligar)')
      const isHere = entries.delete(nome)
      if (!isHere) nuvem.delete(nome)
      running.forget(nome)
      if (isHere) await save()
      return { ok: true as const }
    },

    async alternar(nome: string, on: boolean) {
      const entry = configOf(nome)
      const isHere = entries.has(nome)
      ;(isHere ? entries : nuvem).set(nome, { ...entry, enabled: on })
      if (isHere) await save()
      if (on) void conectarAoFundo(nome)
      else running.desconectar(nome)
      return resumoUm(nome)
    },

    /** Connects to a server with a key that the person has pasted, or by a sign-in. */
    async entrar(nome: string, token?: string) {
      const { url } = configOf(nome)
      if (url) checkSafeAddress(url)
      if (url && token) await putKey(url, token)
      running.desconectar(nome)
      return conectar(nome, true)
    },

    /** Updates the servers that the platform and the organisation distribute. */
    async sincronizarOrg(lista: ReceivedServer[]) {
      const before = entries
      entries = withOrganisationServers(entries, Array.isArray(lista) ? lista : [])
      if (JSON.stringify([...entries]) !== JSON.stringify([...before])) await save()
      for (const [nome, { org }] of before) if (org && !entries.get(nome)?.org) running.forget(nome)
      iniciarHabilitados()
      return resumo()
    },

    /** Updates the account's own servers. Resolves once each has been tried. */
    async sincronizarNuvem(lista: OwnServerInput[]) {
      const before = nuvem
      nuvem = new Map()
      const usable = (Array.isArray(lista) ? lista : []).filter(({ nome, url }) => nome && isCloud(`${url}`.trim()))
      for (const { nome, url, descricao, enabled, addedAt = 0 } of usable) {
        nuvem.set(nome, { ...entryOf({ url, descricao }), enabled: enabled !== false, adicionadoEm: addedAt })
      }
      for (const nome of pendingNames) {
        const entry = before.get(nome)
        if (!entry || entry.url === nuvem.get(nome)?.url) pendingNames.delete(nome)
        else nuvem.set(nome, entry)
      }
      for (const { url, token } of usable) if (token) await borrowKey(url.trim(), token)
      const isCloudOnly = (nome: string) => !entries.has(nome)
      for (const [nome, { url }] of before) if (isCloudOnly(nome) && nuvem.get(nome)?.url !== url) running.forget(nome)
      const pending = [...nuvem].map(async ([nome, { enabled }]) => {
        if (isCloudOnly(nome) && enabled) await conectarAoFundo(nome)
        else if (isCloudOnly(nome)) running.desconectar(nome)
      })
      await Promise.all(pending)
      return resumo()
    },

    /** Ends everything that this account has started here. */
    pararTudo() {
      session.abort()
      running.pararTudo()
    },
  }
}

export type ToolServerManager = Awaited<ReturnType<typeof openToolServers>>
