import { jsonLanguageRule, LANGUAGES, languageRule } from '../../common/reply-language'
import { services } from '../kernel/services'
import { state } from '../kernel/state'

/** The language that models answer in: the person's, or the host's inside a room. */
export const aiLanguage = () => {
  const chosen = services.coop?.hostLang() ?? state.i18nLang
  return LANGUAGES.find(language => language === chosen) ?? 'pt'
}

export const i18nAiDirective = () => languageRule(aiLanguage())

export const aiLangSuffix = () => jsonLanguageRule(aiLanguage())
