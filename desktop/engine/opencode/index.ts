import type { ToolServers } from '../../../common/mcp/summary'
import { newEngine } from '../engine'
import { failure } from '../failure'
import { readGuide } from '../project'
import { PROVIDER, READ_ONLY_AGENT } from './config'
import { findPlugins } from './plugins'
import { runOpencode } from './running'
import { newSession, type OpencodeSession } from './session'

/** Throws for a folder with plugins, which opencode would run without asking. */
const checkPlugins = async (folder: string) => {
  const lugar = await findPlugins(folder)
  if (!lugar) return
  throw failure({
    text: '{lugar} faria o opencode rodar programas sem perguntar a você. Use o Artífice nesta pasta, ou apague isso se não conhece.',
    values: { lugar },
  })
}

export { lerLogErros } from './log'
export { findOpencode } from './program'

/** Creates the engine for the separate program `opencode`, with the same interface as our own engine. */
export const newOpencode = (servers: ToolServers) =>
  newEngine<OpencodeSession>('opencode', async (config, models, listeners) => {
    await checkPlugins(config.cwd)
    const { client, guards, ...running } = await runOpencode(config, models, servers, listeners)
    return {
      ...running,
      async createSession(dir, modelo) {
        await checkPlugins(dir)
        // Without a title, opencode asks a model for one. Nobody would read it, and it would use up one of the person's daily
        // messages.
        const { id } = await client.ask<{ id: string }>('POST', '/session', dir, { title: 'Velmora' })
        // Without our plugin, nobody would be asked before a tool runs.
        if (!guards(dir))
          throw new Error(
            'Esta versão do opencode não deixa o Velmora perguntar a você antes de cada ação. Use a 1.19.5, ou o Artífice.',
          )
        // Has opencode prepare its models while the person writes their prompt, and not only after that.
        client.ask('GET', '/config/providers', dir).catch(() => {})
        return newSession(id, dir, modelo)
      },
      isRunning: ({ state }) => state !== 'idle',
      async prompt(session, text) {
        const { id, dir, modelo } = session
        Object.assign(session, { state: 'sent', turn: new AbortController() })
        // Starts the tool servers. If a prompt had to do that, and was stopped, no later one would have them.
        client.ask('GET', '/mcp', dir).catch(() => {})
        try {
          await client.ask('POST', `/session/${id}/prompt_async`, dir, {
            ...(running.settings.acesso === 'readonly' && { agent: READ_ONLY_AGENT }),
            model: { providerID: PROVIDER, modelID: modelo },
            // opencode itself reads these instructions only if the settings of repositories are enabled.
            system: await readGuide(dir),
            parts: [{ type: 'text', text }],
          })
        } catch (error) {
          session.state = 'idle'
          throw error
        }
      },
    }
  })
