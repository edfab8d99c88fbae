import './profile.css'
import { changedFields, mergeText } from '../../common/concurrent-edits'
import { openDialog, showAlert } from '../kernel/dialog'
import { formValues, pickedFile } from '../kernel/fields'
import { fileToBase64 } from '../kernel/files'
import { icon, iconButton } from '../kernel/icon'
import { i18nLoadPref, i18nSavePref, setLanguage, t } from '../kernel/language'
import { html, redraw } from '../kernel/markup'
import { coopInitials } from '../kernel/person'
import { smallerPicture } from '../kernel/picture'
import { state } from '../kernel/state'
import { formButtons } from '../kernel/work'
import { currentIdentity, fbAuthAvailable } from './firebase'
import { getUsers, saveUsers } from './local'
import { applyLocale, localeChoice } from './locale'
import { setSession } from './session'
import { fbLoadProfile, fbSaveProfile, fbToAppUser, photoStyle, shownName, type User } from './user'

/** A photo as profiles store it: a small square, as a `data:` URL. */
const squarePhoto = async (file: File) =>
  fileToBase64(await smallerPicture(file, { side: 256, quality: 0.85, isSquare: true }))

/** Saves changed fields to the account, and applies them to the page. */
export const saveProfile = async (user: User, fields: Partial<User>) => {
  if (fbAuthAvailable()) {
    const { context: text, ...others } = fields
    const changes = text === undefined ? others : { ...others, about: { text, from: [user.context] } }
    void fbSaveProfile(String(user.userId), changes)
  } else {
    const users = await getUsers()
    const entry = users.find(one => one.email.toLowerCase() === user.email.toLowerCase())
    if (entry) {
      Object.assign(entry, fields)
      await saveUsers(users)
    }
  }
  // If the person has signed out meanwhile, the page belongs to somebody else.
  if (state.currentUser === user) await setSession(Object.assign(user, fields))
}

/**
 * Applies changes that another device made since the start, which the next save would undo. Returns the fields in which the page
 * still differs from the stored profile.
 */
const refreshProfile = async (user: User): Promise<Partial<User>> => {
  const identity = currentIdentity()
  const profile = identity && (await fbLoadProfile(identity.uid))
  if (!profile || state.currentUser !== user) return {}
  const { context, lang, country } = user
  // The context from the onboarding exists only on the page, and the page keeps its language as long as it is open.
  const shown = { context: profile.context ?? context, lang, country }
  await setSession({ ...fbToAppUser(identity, profile), ...shown })
  return changedFields<Partial<User>>(profile, shown)
}

/** "Meu Perfil": how the person is called and shown, their language, and what the models learn about them. */
export const openProfileModal = () => {
  const user = state.currentUser
  if (!user) return
  let unsaved: Partial<User> = {}
  void refreshProfile(user).then(differing => {
    unsaved = differing
  })
  /** The new photo, null if it was removed, undefined if nothing has changed. */
  let picked: User['avatar'] | undefined
  const photo = () => (picked === undefined ? user.avatar : picked)
  /** The "about you" text when the person began to edit it. */
  let contextBefore: string | undefined

  const pick = async (event: Event) => {
    const file = pickedFile(event)
    if (!file) return
    const square = file.type.startsWith('image/') && (await squarePhoto(file).catch(() => null))
    if (!square) return showAlert(t('Selecione uma imagem.'))
    picked = square
    redraw()
  }
  const remove = () => {
    picked = null
    redraw()
  }
  const save = async (event: Event) => {
    const { name, context, lang, country } = formValues(event)
    const edited: Partial<User> = { lang, country, avatar: photo() }
    if (contextBefore !== undefined) edited.context = mergeText(user.context, context, contextBefore)
    if (name) {
      edited.name = name
      // A nickname that was only the old name changes with it.
      if (user.nickname === user.name) edited.nickname = name
    }
    await setLanguage(lang, country)
    i18nSavePref()
    try {
      await saveProfile(user, { ...unsaved, ...changedFields<Partial<User>>(user, edited) })
      closeProfile()
    } catch (error) {
      await showAlert((error as Error).message)
    }
  }
  /** Undoes a change of language that wasn't saved. */
  const restoreLanguage = () => {
    if (user.lang || user.country) void setLanguage(user.lang, user.country)
    else void i18nLoadPref()
  }

  const closeProfile = openDialog({
    get title() {
      return t('Meu Perfil')
    },
    look: 'profile',
    body: () => html`<form id="profileForm" @submit=${save}>
      <div class="row photo">
        <span class="face" style=${photoStyle(photo())} data-initials=${photo() ? '' : coopInitials(shownName(user))}></span>
        <label class="btn small">
          ${icon('camera')} <span>Trocar foto</span>
          <input type="file" accept="image/*" @change=${pick} />
        </label>
        ${photo() && iconButton('trash-2', t('Remover foto'), remove)}
      </div>
      <label><span>Nome de exibição</span><input class="field" name="name" autocomplete="name" .defaultValue=${user.name} /></label>
      <label><span>E-mail</span><input class="field" readonly .value=${user.email} /></label>
      ${localeChoice(applyLocale)}
      <label>
        <span>Sobre você — contexto para a IA</span>
        <textarea
          class="field"
          name="context"
          rows="4"
          placeholder="Ex.: Trabalho com social media e marketing. Prefiro respostas diretas e em português. Costumo pedir copy, ideias de campanha e roteiros curtos."
          .defaultValue=${user.context}
          @input=${() => {
            contextBefore ??= user.context
          }}
        ></textarea>
      </label>
      <p class="faint">
        A IA usa isso pra já saber quem é você em toda thread nova. Fica salvo no seu perfil e viaja congelado com cada thread que você criar.
      </p>
    </form>`,
    footer: () => formButtons(() => closeProfile(), 'profileForm'),
    onClose: restoreLanguage,
  })
}
