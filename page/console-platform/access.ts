import './access.css'
import { readRoleFeatures, readSettings, saveRoleFeatures, saveSettings } from '../../common/console/platform'
import type { Role } from '../../common/invites'
import { ask } from '../account/ask'
import { attempt, change, newSource } from '../console/source'
import { platformParts } from '../console/tabs'
import { t } from '../kernel/language'
import { html, redraw } from '../kernel/markup'

/** Something that is changed here and then saved as a whole. */
interface Saving {
  isSaving?: boolean
  isSaved?: boolean
}

const roles = newSource('role-features', () =>
  ask(readRoleFeatures, {}).then(answer => ({ ...answer }) as typeof answer & Saving),
)
const limits = newSource('limits', () =>
  ask(readSettings, {}).then(({ dailyMessages }) => ({ typed: String(dailyMessages) }) as { typed: string } & Saving),
)

/** Saves what stands in a form, once at a time, and leaves word there that it did. */
const save = async (form: Saving, work: () => Promise<unknown>) => {
  form.isSaved = false
  form.isSaving = true
  redraw()
  form.isSaved = await attempt(work)
  form.isSaving = false
  redraw()
}

/** Something was changed since it was saved. */
const touch = (form: Saving) => {
  if (!form.isSaved) return
  form.isSaved = false
  redraw()
}

const foot = ({ isSaving, isSaved }: Saving, label: string, done: string) => html`
  <button class="btn go" ?disabled=${!!isSaving}>${label}</button>
  <span class="says-good" role="status">${isSaved ? done : ''}</span>`

const COLUMNS: [Role, string][] = [
  ['member', 'Membro'],
  ['domestic', 'Doméstico'],
  ['orgadmin', 'Admin empresa'],
]

const defaults = (form: NonNullable<typeof roles.value>) => {
  const { roleFeatures, features } = form
  const switches = (role: Role) => (roleFeatures[role] ??= {}) as Record<string, boolean | undefined>
  const submit = (event: Event) => {
    event.preventDefault()
    void save(form, async () => {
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
                    touch(form)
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
  const submit = (event: Event) => {
    event.preventDefault()
    void save(form, async () => {
      const dailyMessages = Number.parseInt(form.typed, 10)
      if (!(dailyMessages >= 1)) throw new Error(t('Valor inválido.'))
      await change(saveSettings, { dailyMessages })
      form.typed = String(dailyMessages)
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
          touch(form)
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
  enter: () => Promise.all([roles.load(), limits.load()]),
  view: () => html`
    <header class="console-head">
      <h2>Acesso & limites</h2>
      <p>Padrão por tipo de conta. Marcada = liberada para o perfil. Exceções por usuário (aba Usuários) prevalecem; o teto da empresa pode bloquear.</p>
    </header>
    ${roles.view(defaults)} ${limits.view(dailyLimit)}`,
})
