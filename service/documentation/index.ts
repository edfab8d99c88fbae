import type { Hono } from 'hono'
import { readDocumentation } from '../../common/console/platform'
import type { Backend } from '../api/route'
import { postForAdmins } from '../console/admin'
import { documentationPage } from './page'

/** What whoever runs the platform has to know, as a page to read in the console. */
export const addDocumentation = (app: Hono, backend: Backend) => {
  const { access } = backend
  postForAdmins(app, backend, readDocumentation, { only: 'superadmin' }, async ({ lang }, _, c) => {
    const [standards, dailyMessages] = await Promise.all([access.standards(), access.dailyMessages()])
    return c.html(documentationPage(lang, { standards, dailyMessages }))
  })
}
