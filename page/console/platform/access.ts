import './access.css'
import type { Switches } from '../../../common/access'
import { applyChanges } from '../../../common/concurrent-edits'
import { readRoleFeatures, readSettings, saveRoleFeatures, saveSettings } from '../../../common/console/platform'
import { callService } from '../../account/call-service'
import { newSource, runOrAlert, type Source } from '../../account/source'
import { bound, typedCount } from '../../kernel/fields'
import { t } from '../../kernel/language'
import { html } from '../../kernel/markup'
import { sendChange } from '../company/change'
import { lastingEdit, type RecordEdit, savingLine } from '../company/record-edit'
import { switchBox } from '../company/switches'
import { platformParts } from '../company/tabs'

const roles = newSource('role-features', () => callService(readRoleFeatures, {}))
const limits = newSource('limits', () => callService(readSettings, {}))

/** Saves a form, loads what is stored now, and shows `done` beside the button. */
const save = <T extends object>(
  { load }: Source<unknown>,
  form: RecordEdit<T>,
  done: string,
  send: (sent: T) => Promise<unknown>,
) =>
  form.work.run(async () => {
    const sent = structuredClone(form.now)
    if (!(await runOrAlert(() => send(sent)))) return undefined
    form.markSaved(sent)
    await load()
    return { text: done, look: 'says-good' }
  })

const foot = (form: RecordEdit<object>, label: string) => html`
  <button class="btn ${form.hasChanges ? 'go' : ''}" ?disabled=${form.work.busy}>${label}</button> ${savingLine(form)}`

const COLUMNS = { member: 'Membro', domestic: 'Doméstico', orgadmin: 'Admin empresa' }
type Column = keyof typeof COLUMNS
const columns = Object.entries(COLUMNS) as [Column, string][]

const defaults = ({ roleFeatures, features }: NonNullable<typeof roles.value>) => {
  const form = lastingEdit<Record<Column, Switches>>('role-features')
  const matrix = form.fieldsFor({ member: {}, domestic: {}, orgadmin: {}, ...roleFeatures })
  const submit = () =>
    save(roles, form, t('✓ Salvo.'), async sent => {
      const { before } = form
      // Another admin may have changed a switch since the form was opened.
      const { roleFeatures } = await callService(readRoleFeatures, {})
      for (const [role] of columns) {
        const switches: Record<string, boolean | undefined> = applyChanges(
          roleFeatures[role] ?? {},
          before[role],
          sent[role],
        )
        const complete = features.map(({ id }) => [id, switches[id] !== false])
        await sendChange(saveRoleFeatures, { role, features: Object.fromEntries(complete) })
      }
    })
  return html`<form class="console-card" @submit=${submit}>
    <table class="console-table role-defaults">
      <thead><tr><th>Integração</th>${columns.map(([, label]) => html`<th>${t(label)}</th>`)}</tr></thead>
      <tbody>
        ${features.map(
          ({ id, label }) => html`<tr>
            <td>${t(label)}</td>
            ${columns.map(
              ([role, column]) => html`<td><label>
                <input type="checkbox" id="role_${role}_${id}" aria-label="${t(label)} — ${t(column)}" ${switchBox(matrix[role], id, form.work.forget)} />
              </label></td>`,
            )}
          </tr>`,
        )}
      </tbody>
    </table>
    <div class="row access-foot">${foot(form, t('Salvar padrões'))}</div>
  </form>`
}

const dailyLimit = ({ dailyMessages }: NonNullable<typeof limits.value>) => {
  const form = lastingEdit<{ typed: string }>('limits')
  const submit = () =>
    save(limits, form, t('✓ Limite salvo. Vale a partir de agora.'), async sent => {
      const dailyMessages = typedCount(sent.typed)
      if (!dailyMessages) throw new Error(t('Valor inválido.'))
      await sendChange(saveSettings, { dailyMessages })
    })
  return html`<form class="console-card daily-limit" novalidate @submit=${submit}>
    <p>
      Máximo de mensagens que <b>cada usuário</b>
      pode enviar por dia. É a sua trava contra custo inesperado na conta da IA.
    </p>
    <div class="row access-foot">
      <label for="dailyMessages">Mensagens por dia:</label>
      <input
        class="field"
        id="dailyMessages"
        inputmode="numeric"
        ${bound(form.fieldsFor({ typed: String(dailyMessages) }), 'typed', form.work.forget)}
      />
      ${foot(form, t('Salvar'))}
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
    <header class="row console-head">
      <h2>Acesso & limites</h2>
      <p>Padrão por tipo de conta. Marcada = liberada para o perfil. Exceções por usuário (aba Usuários) prevalecem; o teto da empresa pode bloquear.</p>
    </header>
    ${roles.view(defaults)} ${limits.view(dailyLimit)}`,
})
