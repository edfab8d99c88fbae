import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import type { Page } from 'playwright-core'
import { beforeAll, expect } from 'vitest'
import { readDocument } from '../common/extract/read'
import { conversation, newThread, openThread, send, waitForReply } from './conversation'
import {
  ana,
  bruno,
  newDevice,
  newTestSequence,
  type RunningService,
  signInNewAccount,
  startVelmora,
  temporaryFolder,
} from './kit'
import { type ScriptedApi, says, startScriptedApi } from './scripted-api'

const test = newTestSequence()

let api: ScriptedApi
let service: RunningService
let page: Page
const exported = join(temporaryFolder(), 'lisboa.html')

beforeAll(async () => {
  api = await startScriptedApi()
  service = await startVelmora({
    VELMORA_DATA: temporaryFolder(),
    MODEL_API_NUVEM: JSON.stringify({ baseUrl: `${api.url}/v1`, apiKey: 'chave', models: ['modelo-a'] }),
  })
  page = await (await newDevice()).newPage()
  await signInNewAccount(page, service.url, ana, service.invite)
})

const reads = (where: Page, text: string) => conversation(where).getByText(text).first().waitFor()
const action = async (where: Page, name: string) => {
  await where.getByRole('button', { name: 'Mais ações' }).click()
  await where.getByRole('button', { name, exact: true }).click()
}

/** Adds messages of all kinds to a thread, one with a picture that is stored on this device. */
const addCards = () =>
  page.evaluate(
    () =>
      new Promise<void>(done => {
        const opening = indexedDB.open('Pendrel')
        opening.onsuccess = () => {
          const changing = opening.result.transaction(['kv', 'files'], 'readwrite')
          const data = btoa(
            '<svg xmlns="http://www.w3.org/2000/svg" width="80" height="40"><rect width="80" height="40"/></svg>',
          )
          changing.objectStore('files').put({ id: 'foto', data, meta: { type: 'image/svg+xml' }, savedAt: 1 })
          const kv = changing.objectStore('kv')
          const reading = kv.getAll()
          reading.onsuccess = () => {
            const { key, value } = reading.result.find(one => String(one.value).includes('Roteiro de Lisboa'))
            const thread = JSON.parse(value)
            const card = `<div class="chat-img-card" data-img-storage="foto" data-img-mime="image/svg+xml"><span class="cimg-loading"></span>praia.svg</div>`
            thread.messages.push(
              { mid: 'a', role: 'user', isHtml: true, content: `${card}<script>document.title='mau'</script>` },
              {
                mid: 'f',
                role: 'user',
                content: 'Onde é?',
                attachedFiles: [{ name: 'mapa.svg', type: 'SVG', storageId: 'foto', content: 'Texto do arquivo' }],
              },
              {
                mid: 'b',
                role: 'mcp',
                servidor: 'mapas',
                status: 'aprovado',
                tool: 'rota',
                resultado: '12 km http://espia.exemplo/mapa.png',
                imageRefs: ['foto'],
                cofre: true,
              },
              { mid: 'c', role: 'ai', inactive: true, content: 'Ideia retirada' },
              { mid: 'e', role: 'ai', content: 'Imagem gerada: um balão', genImageUrl: '/icon.svg' },
              { mid: 'd', role: 'user', isWorkspaceContext: true, content: 'Arquivo do disco' },
              { mid: 'f', role: 'ai', greeting: true, content: 'Você é arquiteta' },
            )
            kv.put({ key, value: JSON.stringify({ ...thread, copy: 'outra' }) })
          }
          changing.oncomplete = () => {
            opening.result.close()
            done()
          }
        }
      }),
  )

test('a thread is exported as one HTML file with its pictures, code and cards', async () => {
  api.answer = says(
    'Três dias em **Lisboa**.\n\n```html\n<h1>Mapa</h1></script><script>document.title="mau"</script>\n```',
  )
  await newThread(page, 'Roteiro de Lisboa')
  await send(page, 'Monte um roteiro')
  await reads(page, 'Três dias em')
  await waitForReply(page)
  await addCards()
  await page.reload()
  await reads(page, 'praia.svg')
  const downloading = page.waitForEvent('download')
  await action(page, 'Salvar HTML')
  const download = await downloading
  expect(download.suggestedFilename()).toBe('Roteiro_de_Lisboa.html')
  await download.saveAs(exported)

  const reader = await newDevice({ colorScheme: 'dark' })
  const requestedUrls: string[] = []
  reader.on('request', request => requestedUrls.push(request.url()))
  const file = await reader.newPage()
  await file.goto(pathToFileURL(exported).href)
  const text = await file.locator('.vx-chat').innerText()
  for (const part of ['Monte um roteiro', 'Três dias em Lisboa', 'praia.svg', 'mapa.svg', '12 km', 'Ideia retirada']) {
    expect(text).toContain(part)
  }
  // Greetings and the texts of files aren't exported, not even into hidden parts of the page.
  expect(await file.content()).not.toMatch(/Arquivo do disco|Texto do arquivo|arquiteta/)
  const widths = (images: (HTMLElement | SVGElement)[]) => images.map(one => (one as HTMLImageElement).naturalWidth > 0)
  expect(await file.locator('img[src^="data:"]').evaluateAll(widths)).toEqual([true, true, true, true])
  expect(await file.title()).toBe('Roteiro de Lisboa · Velmora')
  expect(requestedUrls.filter(url => url.startsWith('http'))).toEqual([])

  await file.getByRole('button', { name: 'Preview' }).click()
  await expect.poll(() => file.frames().at(-1)!.locator('h1').innerText()).toBe('Mapa')
  await file.keyboard.press('Escape')
  expect(await file.locator('#vxPrev').isVisible()).toBe(false)
  await file.getByTitle('Alternar claro e escuro').click()
  await file.reload()
  expect(await file.locator('html').getAttribute('data-theme')).toBe('light')
})

/** Prints a page, and returns the text on the paper. */
const printedText = async (printed: Page) => {
  const pdf = new File([new Uint8Array(await printed.pdf({ format: 'A4' }))], 'impressa.pdf')
  return (await readDocument(pdf, { language: 'pt-BR', characterMaps: 'node_modules/pdfjs-dist/cmaps/' })).text
}

test('printing the open thread prints all of it, not only what the screen shows', async () => {
  const steps = Array.from({ length: 90 }, (_, at) => `Passo ${at + 1}.`)
  api.answer = says(`${steps.join('\n\n')}\n\n${'```'}\n${'ls\n'.repeat(40)}pwd\n${'```'}`)
  const questions = Array.from({ length: 7 }, (_, at) => `Pergunta ${at + 1}.`)
  await newThread(page, 'Passos')
  for (const question of questions) {
    await send(page, question)
    await waitForReply(page)
  }
  // Somebody may print right after opening a thread, while only its newest messages are drawn.
  await page.evaluate(() => {
    const later = window.requestIdleCallback
    window.requestIdleCallback = () => {
      window.requestIdleCallback = later
      return 0
    }
  })
  await openThread(page, 'Passos')
  await reads(page, questions[6])
  const text = await printedText(page)
  for (const part of [...questions, ...steps, 'pwd']) expect(text).toContain(part)
  expect(text).not.toContain('Digite seu prompt')

  // A dialog is printed as it shows, once, and not over each sheet of the conversation.
  await page.keyboard.press('Control+k')
  await page.getByRole('dialog', { name: 'Concierge' }).waitFor()
  expect(await printedText(page)).toContain('1 página(s)')
  await page.keyboard.press('Escape')
})

test('a printed export has all columns of a wide table, and prompts with the indentation of their code', async () => {
  const amounts = Array.from({ length: 12 }, (_, month) => `${month + 10}.345,67`)
  const key = `|Chave|Nota|\n|-|-|\n|${'x1'.repeat(99)}|${'Guarde bem. '.repeat(20)}|`
  api.answer = says(`|${' mês |'.repeat(12)}\n|${' --: |'.repeat(12)}\n| ${amounts.join(' | ')} |\n\n${key}`)
  // The name of a file can't have as many bytes.
  await newThread(page, '年度销售报告'.repeat(20))
  await send(page, 'Some isto:\n    def soma():\n\treturn 1')
  await reads(page, amounts[0])
  await waitForReply(page)
  const downloading = page.waitForEvent('download')
  await action(page, 'Salvar HTML')
  const download = await downloading
  expect(download.suggestedFilename()).toMatch(/^(年度销售报告)+.*\.html$/)
  expect(Buffer.byteLength(download.suggestedFilename())).toBeLessThan(240)

  const file = await (await newDevice()).newPage()
  const path = join(temporaryFolder(), 'vendas.html')
  await download.saveAs(path)
  await file.goto(pathToFileURL(path).href)
  expect(await file.locator('.bubble.user').innerText()).toBe('Some isto:\n    def soma():\n\treturn 1')
  const text = await printedText(file)
  for (const amount of amounts) expect(text).toContain(amount)

  // Browsers make all pages smaller if a table is too wide, so a long key is broken. The paper may be small, too.
  for (const printed of [page, file]) {
    await printed.emulateMedia({ media: 'print' })
    await printed.setViewportSize({ width: 480, height: 900 })
    const table = printed.locator('.md-table', { hasText: 'Chave' }).first()
    expect(await table.evaluate(({ scrollWidth }) => scrollWidth)).toBeLessThan(480)
    await printed.emulateMedia({ media: null })
    await printed.setViewportSize({ width: 1440, height: 900 })
  }
})

test('another account imports the file and continues the conversation', async () => {
  const other = await (await newDevice()).newPage()
  await signInNewAccount(other, service.url, bruno, service.invite)
  await newThread(other, 'Minha viagem')
  api.answer = asked => {
    const { question } = asked
    if (question.length > 100_000) return asked.refuse(400, { error: { message: 'maximum context length is 32768' } })
    says(question.includes('conversa exportada') ? '- Três dias em Lisboa' : 'Então, o quarto dia.')(asked)
  }
  await action(other, 'Importar conhecimento')
  await other.locator('input[type=file]').setInputFiles(exported)
  await reads(other, 'Memória importada do arquivo "lisboa.html"')
  await waitForReply(other)
  // There is no such button, since a new answer would replace the imported text.
  expect(await other.getByRole('button', { name: 'Nova resposta' }).count()).toBe(0)
  expect(api.requests.at(-1)?.question).toContain('Usuário: Monte um roteiro')
  // A part of a page is read as a page, too, if the file has the name of one.
  const part = Buffer.from(
    '<meta charset="utf-8"><p>Fomos a:\n  Sintra</p><p><math><mn>2</mn></math> dias</p><table><tr><td>8,5</td><td>90</td></tr></table>',
  )
  await action(other, 'Importar conhecimento')
  await other.locator('input[type=file]').setInputFiles({ name: 'sintra.html', mimeType: 'text/html', buffer: part })
  await reads(other, 'Memória importada do arquivo "sintra.html"')
  await waitForReply(other)
  expect(api.requests.at(-1)?.question).toMatch(/:\nFomos a:\n {2}Sintra\n\n2 dias\n\n \| 8,5 \| 90$/)
  // If the conversation is too long for the model, its end is used.
  const long = `O começo. ${'E depois. '.repeat(15_000)}Por fim, o Porto.`
  await action(other, 'Importar conhecimento')
  await other
    .locator('input[type=file]')
    .setInputFiles({ name: 'diario.txt', mimeType: 'text/plain', buffer: Buffer.from(long) })
  await reads(other, 'Memória importada do arquivo "diario.txt"')
  await waitForReply(other)
  const [whole, half] = api.requests.slice(-2).map(({ question }) => question)
  expect(whole).toMatch(/conversa exportada.*\[\.\.\. 30\.\d+ caracteres omitidos\].{119000,}Por fim, o Porto\.$/s)
  expect(half).toMatch(/\[\.\.\. 90\.\d+ caracteres omitidos\].{59000,60000}Por fim, o Porto\.$/s)
  await send(other, 'E depois?')
  await reads(other, 'Então, o quarto dia.')
  await waitForReply(other)
  const sent = JSON.stringify(api.requests.findLast(one => one.body.stream)?.body.messages)
  expect(sent).toContain('- Três dias em Lisboa')
})

test('a Vault thread is exported only after a warning, and its content doesn’t go to the cloud by an import unasked', async () => {
  await newThread(page, 'Diário', 'Modo Cofre')
  await send(page, 'Meu segredo')
  await reads(page, 'Modo Cofre precisa do servidor local.')
  await action(page, 'Salvar HTML')
  await page.getByRole('dialog').getByText('você cria uma cópia que sai do ambiente privado').waitFor()
  const download = page.waitForEvent('download')
  await page.getByRole('dialog').getByRole('button').last().click()
  const saved = await (await download).path()

  await openThread(page, 'Roteiro de Lisboa')
  const before = api.requests.length
  await action(page, 'Importar conhecimento')
  await page.getByRole('listitem').filter({ hasText: 'Diário' }).getByRole('button', { name: 'Importar' }).click()
  await page.getByText('A thread "Diário" é Modo Cofre: o conteúdo dela nunca sai deste aparelho.').waitFor()
  await page.keyboard.press('Escape')
  await action(page, 'Importar conhecimento')
  await page.locator('input[type=file]').setInputFiles(saved)
  const question = page.getByRole('dialog').filter({ hasText: 'o que for importado vai para a nuvem' })
  await question.waitFor()
  // An Enter that is pressed by mistake sends nothing.
  await expect.poll(() => question.locator('button:focus').innerText()).toBe('Cancelar')
  expect(api.requests).toHaveLength(before)
  await question.getByRole('button', { name: 'Importar' }).click()
  await reads(page, 'Memória importada do arquivo')
  expect(api.requests.at(-1)?.question).toContain('Meu segredo')
})
