import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { basename, resolve } from 'node:path'
import { expect, test, vi } from 'vitest'
import { findProgram } from '../service/browser'
import { ana, atTheEnd, startVelmora, temporaryFolder } from './kit'
import { says, startScriptedApi } from './scripted-api'
import { personAt, startFirefox, startWebKit } from './web-driver'

declare module 'vitest' {
  interface TaskMeta {
    /** What is missing on this machine. `npm test` lists it at the end. */
    missing?: string
  }
}

const BROWSERS = [
  { name: 'Firefox', program: 'firefox-esr', from: 'firefox-esr', start: startFirefox },
  { name: 'WebKit', program: 'WebKitWebDriver', from: 'webkit2gtk-driver', start: startWebKit },
]
const ENTER = '\uE007'
const PAGE_UP = '\uE00E'

/** Short lines, which take much more height than the length of the text suggests. */
const lines = (name: string) => Array.from({ length: 60 }, (_, at) => `${name} ${at + 1}.`)

/**
 * A proxy to the service on which the page's scripts never arrive. Its first page redirects once to a slow other one: a page
 * that somebody leaves while it is loading must not bring them back.
 */
const startSlowProxy = async (service: string) => {
  let redirect = `<script>setTimeout(() => { location.href = '/fora' }, 500)</script>`
  const server = createServer(async ({ url = '' }, answer) => {
    if (url.startsWith('/assets/')) return
    if (url === '/fora') return setTimeout(() => answer.end('<p>Outro lugar</p>'), 500)
    const file = await fetch(service + url)
    answer.setHeader('content-type', file.headers.get('content-type') ?? '')
    answer.end((await file.text()).replace('<head>', `<head>${redirect}`))
    if (url === '/') redirect = ''
  }).listen(0, '127.0.0.1')
  await new Promise(done => server.once('listening', done))
  atTheEnd(() => server.close())
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}/`
}

test.for(BROWSERS)('sign-up, chat and rooms work in $name', async ({ name, program, from, start }, { skip, task }) => {
  if (!findProgram(program)) {
    task.meta.missing = `${name} (Debian: apt-get install ${from})`
    skip()
  }
  const api = await startScriptedApi()
  const service = await startVelmora({
    VELMORA_DATA: temporaryFolder(),
    MODEL_API_NUVEM: JSON.stringify({ baseUrl: `${api.url}/v1`, apiKey: 'k', models: ['modelo-a'], vision: true }),
  })
  const command = await start()
  const person = personAt(command)
  await command('Navigate', { url: await startSlowProxy(service.url) })
  await person.sees('Outro lugar')
  await person.open(service.url)
  await person.click('Criar conta')
  await person.write('Nome', ana.name)
  await person.write('E-mail', ana.email)
  await person.write('Senha', ana.password)
  await person.write('Confirmar senha', ana.password)
  await person.write('Código de convite', service.invite)
  await person.click('Criar conta')
  await person.click('Pular')
  await person.click('Criar minha primeira thread')
  await person.click('Sincronizada')

  /** Sends a question, whose answer the test controls. */
  const ask = async (question: string) => {
    api.answer = asked => asked.body.stream || says('Resumo')(asked)
    await person.write('Digite seu prompt...', `${question}${ENTER}`)
    return vi.waitUntil(() => api.requests.find(asked => asked.body.stream && asked.question.includes(question)), {
      timeout: 30_000,
    })
  }

  // The list scrolls along with the answer up to its end.
  const story = await ask('Conte uma história')
  for (let part = 1; part < 7; part++) {
    story.say(`Parte ${part}: `)
    await person.sees(`Parte ${part}:`)
    story.say(`${'o mar estava calmo naquela manhã. '.repeat(5)}\n\n`)
  }
  story.say('E voltaram para casa.')
  await person.sees('E voltaram para casa.')
  // Keys that the person presses interrupt that, also in browsers with smooth scrolling.
  await person.press(PAGE_UP, '.messages')
  await person.sees('Manda o que vier')
  story.end()
  await person.findsControl('Enviar')

  for (const file of ['page/public/icons/icon-192.png', 'common/extract/fixtures/artigo.pdf']) {
    await person.pick('Adicionar arquivo', resolve(file))
    // A file shows an id below its name once it has been read.
    await person.findsControl(`${basename(file)}fid#`)
  }
  const aboutArticle = await ask('De que fala o artigo?')
  expect(JSON.stringify(aboutArticle.body.messages)).toMatch(/salvamento aquático.*data:image/)
  says(['De quem cuida das praias.', ...lines('Posto')].join('\n\n'))(aboutArticle)
  await person.sees('De quem cuida das praias.')

  await person.click('Co-Op: colaborar nesta thread')
  await person.click('Iniciar nova sessão CO-OP')
  await person.sees('(anfitrião)')
  // This text appears with the room, and moves the buttons below it.
  await person.sees('Você não está numa empresa.')
  await person.click('Fechar')
  await person.click('Chat da Sessão')
  await person.write('Mensagem para a equipe...', `Bom dia!${ENTER}`)
  await person.sees('Bom dia!')

  // Each page goes into the browser's back/forward cache when it is left. One that was still saving must not block the next.
  for (const prompt of ['Volto logo', 'Já volto', 'Até já']) {
    await person.write('Digite seu prompt...', `${prompt}${ENTER}`)
    await person.open(`${service.url}/?de=fora`)
  }
  await person.findsControl('Digite seu prompt...')

  // The list also goes to the answer of the first question after a reload. The tour begins once everything has started.
  await person.click('Pular tour')
  const beaches = await ask('Quais são as praias?')
  beaches.say('Praia 1.')
  await person.sees('Praia 1.')
  says(lines('Praia').join('\n\n').slice('Praia 1.'.length))(beaches)
  await person.findsControl('Enviar')
  // Whoever scrolls up skips nothing, and gets as far as they scroll.
  await person.open(service.url)
  await person.sees('Praia 60.')
  const read = new Set<string>()
  while (!read.has('Posto 1.')) {
    const { texts, moved } = await person.readsUp()
    expect(moved).toBeCloseTo(0.5)
    for (const text of texts) read.add(text)
  }
  expect([...lines('Posto'), ...lines('Praia')].filter(line => !read.has(line))).toEqual([])
})
