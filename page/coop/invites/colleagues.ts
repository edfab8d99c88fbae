import './invites.css'
import { type Colleague, inviteColleague, listColleagues } from '../../../common/coop'
import { callService } from '../../account/call-service'
import { coopFace } from '../../chat/face'
import { iconButton, spinner } from '../../kernel/icon'
import { t } from '../../kernel/language'
import { html, nothing, redraw } from '../../kernel/markup'
import { accountState, ownState, state } from '../../kernel/state'
import { searchable } from '../../kernel/text'
import { coopToast } from '../../kernel/toast'
import { isRoomFull } from '../room/dialog'
import { coopParticipant } from '../room/session'

declare module '../../kernel/state' {
  interface State {
    /** The people of the same organisation, and the text in their search field; null until they are first needed. */
    colleagues: { list?: Colleague[]; failure?: string; query?: string } | null
  }
}
accountState(() => ({ colleagues: null }))

/** Whom this person has invited: the room's code and the account's id, with a space between. */
const invited = ownState('coopInvited', () => ({ all: new Set<string>() }))

/** Loads the list. An earlier one stays until the new one has arrived. */
export const loadColleagues = async () => {
  const loaded: NonNullable<typeof state.colleagues> = { ...state.colleagues, failure: undefined }
  state.colleagues = loaded
  try {
    // A guest belongs to no company, and the service would refuse the request.
    loaded.list = state.currentUser?.guest ? [] : (await callService(listColleagues, {})).membros
  } catch (error) {
    loaded.failure = (error as Error).message
  }
  redraw()
}

const coopConvidarColega = async (roomId: string, { uid }: Colleague) => {
  if (isRoomFull()) return
  const { all } = invited
  const invitation = `${roomId} ${uid}`
  all.add(invitation)
  redraw()
  try {
    await callService(inviteColleague, { roomId, uid })
    coopToast(t('Convite enviado. Seu colega vai receber um aviso para entrar.'))
  } catch (error) {
    all.delete(invitation)
    coopToast((error as Error).message)
    redraw()
  }
}

const person = (roomId: string, colleague: Colleague) => {
  const { uid, nome, email } = colleague
  const isInvited = invited.all.has(`${roomId} ${uid}`)
  const label = isInvited ? t('Convite enviado') : t('Convidar para a sessão')
  return html`<li>
    ${coopFace({ name: nome, color: '#7c6ff7' })}
    <span class="grow cut">${nome} <small class="faint">${email}</small></span>
    ${iconButton(isInvited ? 'check' : 'user-plus', `${label}: ${nome}`, () => coopConvidarColega(roomId, colleague), {
      title: label,
      disabled: isInvited,
    })}
  </li>`
}

/** How many colleagues are listed at most, and up to how many there is no search field. */
const [MAX_LISTED, MAX_WITHOUT_SEARCH] = [50, 8]

const searchableList = (roomId: string, absent: Colleague[]) => {
  const { query = '' } = state.colleagues!
  const isMatch = ({ nome, email }: Colleague) =>
    searchable(`${nome}\n${email ?? ''}`).includes(searchable(query.trim()))
  const matches = absent.filter(isMatch)
  const search = (event: Event) => {
    state.colleagues!.query = (event.target as HTMLInputElement).value
    redraw()
  }
  return html`${
    absent.length > MAX_WITHOUT_SEARCH
      ? html`<input class="field" type="search" placeholder="Buscar por nome ou e-mail" aria-label="Buscar por nome ou e-mail" .value=${query} @input=${search} />`
      : nothing
  }
    <div class="found">
      ${
        matches.length
          ? html`<ul>${matches.slice(0, MAX_LISTED).map(colleague => person(roomId, colleague))}</ul>`
          : html`<p class="faint">Nenhum colega com esse nome.</p>`
      }
      ${matches.length > MAX_LISTED ? html`<p class="faint">${t('mais {n}', { n: matches.length - MAX_LISTED })}</p>` : nothing}
    </div>`
}

const colleagueList = (roomId: string) => {
  const { list, failure } = state.colleagues!
  if (!list && failure) {
    return html`<p class="says-bad" role="alert">${failure}</p>
      <button class="btn small" @click=${loadColleagues}>Tentar novamente</button>`
  }
  if (!list) return html`<p class="faint">${spinner()} <span>Carregando…</span></p>`
  if (!list.length) {
    return html`<p class="faint">Você não está numa empresa. Usuários de empresas diferentes ou domésticos entram apenas pelo código da sala.</p>`
  }
  const absent = list.filter(({ uid, disabled }) => !disabled && !coopParticipant(`u_${uid}`))
  return absent.length
    ? searchableList(roomId, absent)
    : html`<p class="faint">Todos os colegas já estão na sessão.</p>`
}

/** The people of the organisation who aren't in the room yet, each with a button to invite them. */
export const colleagues = () => {
  if (!state.colleagues) void loadColleagues()
  return html`<h3>Convidar colegas da sua empresa</h3>
    <div class="coop-colleagues" id="coopCompanyBox">${colleagueList(state.coopSession!.room!.code)}</div>`
}
