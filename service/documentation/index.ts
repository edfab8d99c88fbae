import { readDocumentation } from '../../common/console/platform'
import { LANGUAGES } from '../../common/reply-language'
import type { Backend } from '../api/route'
import { addAdminRoute } from '../console/admin'
import { documentationPage } from './page'

/** The documentation for SuperAdmins, which the console shows as a page. */
export const addDocumentation = (backend: Backend) => {
  const { access } = backend
  addAdminRoute(backend, readDocumentation, { only: 'superadmin' }, async ({ lang }, _, c) => {
    const [standards, dailyMessages] = await Promise.all([access.roleDefaults(), access.dailyMessages()])
    const language = LANGUAGES.find(one => one === lang) ?? 'pt'
    return c.html(documentationPage(language, { standards, dailyMessages }))
  })
}
