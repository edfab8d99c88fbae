import './apis.css'
import { keyStatus, listPlatformApis, platformApiRoutes } from '../../../common/console/platform'
import type { ModelProvider } from '../../../common/models'
import { callService } from '../../account/call-service'
import { newSource } from '../../account/source'
import { icon } from '../../kernel/icon'
import { t } from '../../kernel/language'
import { html, redraw } from '../../kernel/markup'
import { state } from '../../kernel/state'
import { apiDirectory } from '../../models/directory'
import { onCatalogo } from '../../models/providers'
import { apiFacts, newApiList } from '../../settings/api-list'
import { sendChange } from '../company/change'
import { seesPlatform, viewedScope } from '../company/role'
import { choicesByMode, modeTable } from './modes'

/**
 * The model APIs of the platform, or of the admin's organisation. `builtIn` tells, by id, whether the APIs from the service's
 * environment variables have a key.
 */
const apis = newSource('apis', async () => {
  const [all, builtIn] = await Promise.all([
    callService(listPlatformApis, viewedScope()),
    seesPlatform() ? callService(keyStatus, {}) : {},
  ])
  return { ...all, builtIn: builtIn as Record<string, boolean> }
})

/** Says whether an API has a key. `isNeeded` is false for APIs that also work without one. */
export const keyState = (hasKey: boolean, isNeeded = true) =>
  html`<span class="state ${hasKey || !isNeeded ? '' : 'off'}">${hasKey ? t('com chave') : t('sem chave')}</span>`

const list = newApiList({
  apis: () => [...(apis.value?.providers ?? []), ...(state.llmProviders ?? [])],
  refresh: apis.load,
  stored: async () => (await callService(listPlatformApis, viewedScope())).providers,
  ask: sendChange,
  routes: platformApiRoutes,
  hasAllFields: true,
  canShare: seesPlatform,
  isFixed: ({ id }) => Object.hasOwn(apis.value!.builtIn, id),
  removal: id => `${t('Remover a LLM "')}${id}${t('"? Os usuários deixam de poder usá-la.')}`,
  chips: ({ shared }) => (shared ? html`<span class="chip">compartilhada</span>` : ''),
  savedNotice: 'API salva.',
  rowEnd: ({ hasKey }) => keyState(hasKey),
})

// Updates an open console after the APIs have changed, and keeps what is being typed. If the request fails, the old lists stay.
onCatalogo(async registry => {
  const { value } = apis
  if (!registry || !value || state.view !== 'console') return
  const latest = await callService(listPlatformApis, viewedScope()).catch(() => null)
  if (!latest || apis.value !== value) return
  Object.assign(value, latest)
  redraw()
})

export const enterApis = () => Promise.all([apis.load(), choicesByMode.load()])

const inheritedApis = (inherited: ModelProvider[]) => html`
  <header class="console-part">
    <h2>APIs da plataforma</h2>
    <p>Sua empresa também pode usar estas. Quem cuida delas é a plataforma.</p>
  </header>
  <div class="console-card console-apis" role="list">
    ${inherited.map(
      record => html`<div class="api" role="listitem">
        <div class="grow"><b class="cut">${record.label || record.id}</b>${apiFacts(record)}</div>
      </div>`,
    )}
  </div>`

/** Shows which APIs from the service's environment variables have a key. */
const keys = (builtIn: Record<string, boolean>, providers: ModelProvider[]) => html`
  <header class="console-part">
    <h2>Chaves built-in</h2>
    <p>Estas APIs vêm das configurações do servidor, e só lá mudam. As outras têm a chave gerida aqui mesmo.</p>
  </header>
  <div class="console-card console-keys lined">
    ${Object.entries(builtIn).map(
      ([id, hasKey]) => html`<p class="row">
        ${icon('lock', 'faint')}<span class="grow cut">${providers.find(one => one.id === id)?.label || id}</span>
        ${hasKey ? html`<span class="says-good">configurada ✓</span>` : html`<span class="says-bad">não configurada ✗</span>`}
      </p>`,
    )}
  </div>`

export const apisView = () =>
  apis.view(({ scope, providers, inherited, builtIn }) => {
    const isPlatform = scope === 'platform'
    return html`
      ${modeTable(isPlatform, [...providers, ...inherited])}
      <header class="console-part">
        ${
          isPlatform
            ? html`<h2>APIs da plataforma</h2>
                <p>Marque uma API como compartilhada para ela aparecer em todas as empresas; sem a marca, ela é só de uso interno. A chave fica cifrada e nunca sai do servidor.</p>`
            : html`<h2>APIs da sua empresa</h2>
                <p>De chat (compatíveis com OpenAI) ou de imagem. A chave fica cifrada e nunca sai do servidor. Cada API ativa vira uma integração que você libera por pessoa na aba Usuários.</p>`
        }
      </header>
      <div class="console-card console-apis">${list.view(providers)}</div>
      ${inherited.length ? inheritedApis(inherited) : ''}
      ${apiDirectory('console-card console-fold')}
      ${Object.keys(builtIn).length ? keys(builtIn, providers) : ''}`
  })
