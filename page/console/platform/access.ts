import './access.css'
import { readRoleFeatures, readSettings, saveRoleFeatures, saveSettings } from '../../../common/console/platform'
import type { Role } from '../../../common/invites'
import { ask } from '../../account/ask'
import { t } from '../../kernel/language'
import { html, redraw } from '../../kernel/markup'
import { attempt, change, newSource, type Source } from '../company/source'
import { platformParts } from '../company/tabs'

/** Something that is changed here and then saved as a whole. */
interface Saving {
  /** It holds something that wasn't saved, and that a look at another tab doesn't take away. */
  isTyped?: boolean
  isSaving?: boolean
  isSaved?: boolean
}

const roles = newSource('role-features', () =>
  ask(readRoleFeatures, {}).then(answer => ({ ...answer }) as typeof answer & Saving),
)
const limits = newSource('limits', () =>
  ask(readSettings, {}).then(({ dailyMessages }) => ({ typed: String(dailyMessages) }) as { typed: string } & Saving),
)

const visit = (source: Source<Saving>) => {
  const { isTyped, isSaving } = source.value ?? {}
  return isTyped || isSaving ? undefined : source.load()
}

const mark = (source: Source<Saving>, next: Saving) => {
  source.value = Object.assign(source.value!, next)
  redraw()
}

/** Something was changed since it was saved. */
const touch = (source: Source<Saving>) => mark(source, { isTyped: true, isSaved: false })

/** Saves what stands in a form, once at a time, and leaves word there that it did. */
const save = async (source: Source<Saving>, work: () => Promise<unknown>) => {
  mark(source, { isTyped: false, isSaved: false, isSaving: true })
  const form = source.value!
  const isDone = await attempt(work)
  const isTyped = form.isTyped || !isDone
  Object.assign(form, { isTyped, isSaved: !isTyped, isSaving: false })
  redraw()
}

const foot = ({ isTyped, isSaving, isSaved }: Saving, label: string, done: string) => html`
  <button class="btn ${isTyped || isSaving ? 'go' : ''}" ?disabled=${!!isSaving}>${label}</button>
  <span class=${isSaved ? 'says-good' : 'muted'} role="status">${isSaved ? done : isTyped ? t('Ainda não salvo.') : ''}</span>`

const COLUMNS: [Role, string][] = [
  ['member', 'Membro'],
  ['domestic', 'Doméstico'],
  ['orgadmin', 'Admin empresa'],
]

const defaults = (form: NonNullable<typeof roles.value>) => {
  const { roleFeatures, features } = form
  const switches = (role: Role) => (roleFeatures[role] ??= {}) as Record<string, boolean | undefined>
  const submit = () => {
    void save(roles, async () => {
      for (const [role] of COLUMNS) {
        const all = features.map(({ id }) => [id, switches(role)[id] !== false])
        await change(saveRoleFeatures, { role, features: Object.fromEntries(all) })
      }
    })
  }
  return html`<form class="console-card" @submit=${submit}>
    <table class="console-table role-defaults">
      <thead><tr><th>Integração</th>${COLUMNS.map(([, label]) => html`<th>${t(label)}</th>`)}</tr></thead>
      <tbody>
        ${features.map(
          ({ id, label }) => html`<tr>
            <td>${t(label)}</td>
            ${COLUMNS.map(
              ([role, column]) => html`<td><label>
                <input
                  type="checkbox"
                  id="role_${role}_${id}"
                  aria-label="${t(label)} — ${t(column)}"
                  .checked=${switches(role)[id] !== false}
                  @change=${({ currentTarget }: Event) => {
                    switches(role)[id] = (currentTarget as HTMLInputElement).checked
                    touch(roles)
                  }}
                />
              </label></td>`,
            )}
          </tr>`,
        )}
      </tbody>
    </table>
    <div class="access-foot">${foot(form, t('Salvar padrões'), t('✓ Salvo.'))}</div>
  </form>`
}

const dailyLimit = (form: NonNullable<typeof limits.value>) => {
  const submit = () => {
    void save(limits, async () => {
      const dailyMessages = Number.parseInt(form.typed, 10)
      if (!(dailyMessages >= 1)) throw new Error(t('Valor inválido.'))
      await change(saveSettings, { dailyMessages })
      if (!form.isTyped) form.typed = String(dailyMessages)
    })
  }
  return html`<form class="console-card daily-limit" novalidate @submit=${submit}>
    <p>
      <span>Máximo de mensagens que</span> <b>cada usuário</b>
      <span>pode enviar por dia. É a sua trava contra custo inesperado na conta da IA.</span>
    </p>
    <div class="access-foot">
      <label for="dailyMessages">Mensagens por dia:</label>
      <input
        class="field"
        id="dailyMessages"
        type="number"
        min="1"
        max="100000"
        .value=${form.typed}
        @input=${({ currentTarget }: Event) => {
          form.typed = (currentTarget as HTMLInputElement).value
          touch(limits)
        }}
      />
      ${foot(form, t('Salvar'), t('✓ Limite salvo. Vale a partir de agora.'))}
    </div>
  </form>`
}

platformParts.add({
  name: 'acesso',
  label: 'Acesso & limites',
  icon: 'user-cog',
  order: 40,
  enter: () => Promise.all([visit(roles), visit(limits)]),
  view: () => html`
    <header class="console-head">
      <h2>Acesso & limites</h2>
      <p>Padrão por tipo de conta. Marcada = liberada para o perfil. Exceções por usuário (aba Usuários) prevalecem; o teto da empresa pode bloquear.</p>
    </header>
    ${roles.view(defaults)} ${limits.view(dailyLimit)}`,
})
