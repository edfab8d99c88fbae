import { downloadFile } from '../chat/code-actions'
import { showAlert } from '../kernel/dialog'
import { t, translatedError } from '../kernel/language'
import { coopToast } from '../kernel/toast'
import { addSkills, skillsTodas, skillTextOf } from './store'

/** In bytes. All active skills go with each request, so a larger file can't be a real one. */
const MAX_FILE_BYTES = 1024 * 1024

/** Saves the person's own skills, and the built-in ones that are on, as a file for another account. */
export const skillsExportar = () => {
  const skills = skillsTodas()
    .filter(({ builtin, ativa }) => !builtin || ativa)
    .map(skillTextOf)
  if (!skills.length) return showAlert(t('Nada para exportar: ative ao menos uma skill.'))
  const file = { tipo: 'velmora-skills', versao: 1, exportadoEm: new Date().toISOString(), skills }
  downloadFile('velmora-skills.json', 'application/json', JSON.stringify(file, null, 2))
}

/** Reads the skills in a file, which may have none. Throws if it isn't JSON, or if its `skills` aren't a list. */
export const skillsIn = (text: string): unknown[] => {
  const parsed = JSON.parse(text)
  const skills = Array.isArray(parsed) ? parsed : (parsed.skills ?? [])
  if (!Array.isArray(skills)) throw translatedError('"skills" não é uma lista.')
  return skills
}

export const importSkills = async (file: File) => {
  try {
    if (file.size > MAX_FILE_BYTES) throw translatedError('o limite é 1 MB.')
    const added = addSkills(skillsIn(await file.text())).length
    coopToast(added ? t('{n} skill(s) importada(s).', { n: added }) : t('Nenhuma skill válida no arquivo.'))
  } catch (error) {
    await showAlert(t('Arquivo inválido: ') + (error as Error).message)
  }
}
